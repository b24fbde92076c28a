/*
 * Supplies the Spanish texts for using one's own AI subscription in chats and tasks. They follow
 * the provider's tool from download and installation to sign-in, by browser or by code, and on to
 * its removal. Later problems have their own groups: "reconnect" for a plan that is not ready when
 * a chat or task needs it, "run" for an answer that failed, and "limit" for usage that is running
 * out. "failures" belongs to the setup itself, so similar causes can appear there and under "run"
 * with different advice.
 */
import type { plans as source } from '../en/plans.ts';
import type { Translation } from '../message.ts';

/**
 * Hyphenated keys are quoted because they are not valid bare property names. "cancel-download" is
 * shown as "Pausar", in keeping with "paused", "resume" and the promise that an interrupted
 * download continues where it stopped. "integrity" says the file is not used, while "signature"
 * says the tool was removed; both ask for a new download. "apiKey" is a signed-in state too, but
 * warns that usage is billed to the key. "run.limit" means the limit has been reached, whereas the
 * "limit" group warns beforehand: 80 gives "Se ha usado el 80 %."
 */
export const plans: Translation<typeof source> = {
  title: 'Planes de IA',
  text: 'Usa tu propia suscripción para chats y tareas. Ostrel descarga la herramienta del proveedor y tú inicias sesión en ella. Esa sesión se queda en este ordenador y no se usa para nadie más.',
  brief: 'Trae tu propio plan',
  briefText:
    'Los chats y las tareas pueden usar tu propia suscripción. También puedes configurarlo más tarde en los ajustes.',
  failed: 'No se pudieron leer tus planes.',
  offline: 'Podrás configurar los planes cuando vuelvas a tener conexión.',
  ready: 'Listo',
  progress: 'Progreso de la descarga',
  names: {
    'claude-code': 'Claude',
    codex: 'ChatGPT',
  },
  states: {
    notOffered: 'Tu organización no ofrece este plan.',
    unsupported: 'Este plan no se puede usar en este ordenador.',
    missing: 'Necesita una descarga de {size}.',
    paused: 'La descarga está en pausa.',
    downloading: 'Se está descargando la herramienta.',
    installing: 'Se está comprobando e instalando la herramienta.',
    signedOut: 'Instalado. Inicia sesión para usar tu plan.',
    signingIn: 'Termina el inicio de sesión en el navegador.',
    signedIn: 'Sesión iniciada. Elige sus modelos en un chat o una tarea.',
    apiKey: 'Sesión iniciada con una clave de API: el uso se factura a esa clave, no a una suscripción.',
  },
  actions: {
    download: 'Descargar',
    resume: 'Reanudar',
    'cancel-download': 'Pausar',
    'sign-in': 'Iniciar sesión',
    'sign-in-device': 'Iniciar sesión con un código',
    'use-code': 'Usar un código',
    'open-sign-in-page': 'Abrir la página de inicio de sesión',
    'cancel-sign-in': 'Cancelar el inicio de sesión',
    'sign-out': 'Cerrar sesión',
  },
  code: {
    device: 'Introduce este código en la página:',
    label: 'Código de la página de inicio de sesión',
    send: 'Terminar el inicio de sesión',
    invalid: 'Pega el código completo tal como lo muestra la página.',
  },
  removal: {
    action: 'Quitar',
    title: '¿Quitar la herramienta de {name}?',
    text: 'Los chats y las tareas de este plan no funcionarán en este ordenador hasta que se descargue de nuevo. Tus chats y tu sesión se conservan.',
    inUse:
      'No se pudo quitar la herramienta. Si un chat o una tarea la está usando, inténtalo cuando termine.',
  },
  failures: {
    download:
      'La descarga se ha interrumpido. Comprueba la conexión y descarga de nuevo; seguirá donde se quedó.',
    integrity: 'El archivo no es el esperado y no se usa. Descárgalo de nuevo.',
    signature:
      'No se pudo confirmar la firma del proveedor, así que se ha eliminado la herramienta. Descárgala de nuevo.',
    'disk-space': 'No hay suficiente espacio libre. Libera espacio y descarga de nuevo.',
    timeout: 'El inicio de sesión no se ha terminado a tiempo. Inicia sesión de nuevo.',
    failed: 'El inicio de sesión no ha funcionado. Inténtalo de nuevo.',
    'shell-missing': 'Este plan necesita Git para Windows. Instálalo e inicia sesión de nuevo.',
    network: 'No se pudo contactar con el proveedor. Comprueba la conexión e inicia sesión de nuevo.',
    'cpu-unsupported': 'La herramienta no funciona con el procesador de este ordenador.',
    'port-busy': 'Otro programa impide el inicio de sesión. Ciérralo o inicia sesión con un código.',
    browser: 'No se pudo abrir el navegador. Inténtalo de nuevo.',
    refused: 'No ha funcionado. Inténtalo de nuevo.',
  },
  reconnect: {
    title: 'Conecta tu plan de {name}',
    needed: {
      chat: 'Un chat usa este plan, que no está listo en este ordenador.',
      task: 'Una tarea usa este plan, que no está listo en este ordenador.',
    },
    ready: {
      chat: 'El plan está listo. Envía tu mensaje de nuevo.',
      task: 'El plan está listo. Ejecuta la tarea de nuevo.',
    },
    notNow: 'Ahora no',
    withdrawn: 'Tu organización ya no ofrece el plan de {name}. Usa otro modelo.',
  },
  run: {
    limit: 'Se ha alcanzado el límite de uso de tu plan. Inténtalo cuando se restablezca.',
    signedOut: 'Inicia sesión de nuevo en tu plan en Ajustes › Planes de IA.',
    toolMissing: 'Descarga de nuevo la herramienta de tu plan en Ajustes › Planes de IA.',
    shellMissing: 'Este plan necesita Git para Windows. Instálalo e inténtalo de nuevo.',
    unavailable: 'El proveedor de tu plan no está disponible por ahora. Inténtalo de nuevo.',
    stalled:
      'La herramienta de tu plan ha dejado de responder, así que se ha terminado esta respuesta. Inténtalo de nuevo.',
    stopped: 'La herramienta de tu plan se ha detenido de forma inesperada. Inténtalo de nuevo.',
    conversationMissing: 'La herramienta de tu plan no ha encontrado esta conversación. Inténtalo de nuevo.',
    toolsNotReady:
      'Las herramientas de Ostrel no estaban listas, así que esta ejecución desatendida no ha empezado. Inténtalo en un momento.',
    notSaved:
      'Esta respuesta no se pudo guardar en este ordenador. Comprueba el espacio libre e inténtalo de nuevo.',
  },
  limit: {
    'five-hour': 'Tu plan de {name} se acerca a su límite de cinco horas.',
    weekly: 'Tu plan de {name} se acerca a su límite semanal.',
    general: 'Tu plan de {name} se acerca a su límite.',
    used: 'Se ha usado el {percent} %.',
    resets: 'Se restablece el {day} a las {time}.',
  },
};
