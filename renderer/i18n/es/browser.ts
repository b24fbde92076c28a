/*
 * Supplies the Spanish texts of a browser that the user and the agent share. Besides tabs and page
 * controls, they say who is in control at the moment, let the user take over, hand back or stop
 * the agent, and follow downloads that need permission. A sign-in form and a set of faults
 * complete them. Several texts send the user back to the chat, because that is where permission is
 * given and where a finished run is continued.
 */
import type { browser as source } from '../en/browser.ts';
import type { Translation } from '../message.ts';

/**
 * In "domain" the doubled backslash yields a single one on screen, "DOMINIO\nombre"; written once,
 * it would combine with the following n into a line break. The sign-in text promises that
 * credentials go to the site alone and that the agent does not see them, so it has to change if
 * that handling does. {host} names the site asking for a login, while the faults use {address} for
 * what could not be opened.
 */
export const browser: Translation<typeof source> = {
  title: 'Navegador',
  open: 'Abrir el navegador',
  tabsCount: {
    one: '{count} pestaña',
    other: '{count} pestañas',
  },
  tabs: 'Pestañas',
  page: 'Página web',
  newTab: 'Nueva pestaña',
  closeTab: 'Cerrar pestaña',
  asleep: 'En reposo; se carga de nuevo al mostrarla',
  back: 'Página anterior',
  forward: 'Página siguiente',
  reload: 'Recargar',
  address: 'Dirección',
  addressHint: 'Escribe una dirección web',
  clear: 'Borrar datos de sitios web…',
  empty: {
    title: 'No hay ninguna página abierta',
    text: 'Escribe una dirección o pide a Ostrel que abra un sitio web.',
  },
  driving: {
    here: 'Ostrel está usando esta pestaña',
    elsewhere: 'Ostrel está usando el navegador',
    human: 'Tienes el control; Ostrel espera',
    stopped: 'Detenido: Ostrel no puede usar el navegador en esta respuesta',
  },
  control: {
    take: 'Tomar el control',
    continue: 'Devolver el control',
    block: 'Dejar que vuelva a preguntar',
    stop: 'Detener',
    stopLabel: 'Detener el acceso al navegador',
  },
  downloads: {
    title: 'Descargas',
    none: 'No se ha descargado nada en este chat.',
    waiting: {
      one: '{count} descarga necesita tu permiso',
      other: '{count} descargas necesitan tu permiso',
    },
    answer: 'Responder en el chat',
    status: {
      awaiting_approval: 'Espera tu permiso en el chat',
      downloading: 'Descargando',
      completed: 'Guardado en este chat',
      failed: 'No se pudo guardar',
      cancelled: 'Cancelada',
    },
  },
  signIn: {
    title: 'Iniciar sesión en {host}',
    text: 'Este sitio web pide credenciales. Solo se envían al sitio; el agente nunca las ve.',
    insecure: 'La conexión no está cifrada: otras personas de la red podrían leer tu contraseña.',
    rejected: 'El sitio web no ha aceptado esas credenciales. Inténtalo de nuevo.',
    username: 'Nombre de usuario',
    domain: 'Puede necesitar tu dominio, como en DOMINIO\\nombre.',
    password: 'Contraseña',
    submit: 'Iniciar sesión',
  },
  faults: {
    noAddress: 'Eso no es una dirección web. Escribe una como example.com.',
    load: 'No se pudo abrir {address}. Comprueba la dirección y tu conexión.',
    refused:
      '{address} no se puede abrir aquí: este navegador solo muestra sitios web, nada de este ordenador.',
    crashed: 'Esta página ha dejado de funcionar',
    unreachable: 'No se pudo cargar esta página',
    tabLimit: 'Hay demasiadas pestañas abiertas. Cierra una primero.',
    unavailable: 'El navegador aún no está listo. Envía un mensaje en este chat y vuelve a intentarlo.',
    runEnded: 'Ostrel ya no está esperando. Envíale un mensaje para continuar.',
    show: 'No se pudo mostrar esta pestaña. Cierra una e inténtalo de nuevo.',
    general: 'El navegador no pudo hacerlo. Inténtalo de nuevo.',
  },
};
