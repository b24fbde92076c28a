/*
 * Supplies the Spanish text for the frame around the app's views: navigation, account menu,
 * connection state and session recovery. It is a constant object whose shape comes from the
 * English module through a type-only import. Messages that depend on a number are split into one
 * and other, and the remaining ones are plain strings or templates with named slots.
 */
import type { shell as source } from '../en/shell.ts';
import type { Translation } from '../message.ts';

/**
 * The plural pairs repeat whole sentences because Spanish changes verbs as well as nouns: with 1,
 * "1 elemento no se puede leer y falta aquí"; with 3, "3 elementos no se pueden leer y faltan
 * aquí". The offline and behind texts need {time}; their Unknown partners exist for when no time
 * can be given. The 30 seconds in recovering are literal text, so a different waiting time has to
 * be changed here too.
 */
export const shell: Translation<typeof source> = {
  navigation: 'Navegación',
  openNavigation: 'Abrir la navegación',
  fold: 'Plegar la navegación',
  unfold: 'Desplegar la navegación',
  navigationWidth: 'Ancho de la navegación',
  skip: 'Saltar al contenido',
  home: 'Inicio',
  pending: 'Pendiente',
  tasks: 'Tareas',
  waiting: { one: '{count} cosa te espera', other: '{count} cosas te esperan' },
  notices: 'Avisos',
  memberMenu: 'Tu cuenta',
  settings: 'Ajustes',
  organizations: 'Organizaciones',
  signOut: 'Cerrar sesión',
  signingOut: 'Cerrando la sesión',
  openingOrganization: 'Abriendo {name}',
  organizationFailed: 'No se pudo abrir la organización. Inténtalo de nuevo en un momento.',
  brokenView: 'Esta vista ha dejado de funcionar',
  brokenViewText: 'Lo demás sigue funcionando. Lo guardado no se ha perdido.',
  offline: 'Sin conexión. Ves lo guardado a las {time}.',
  behind: 'La conexión es lenta o se ha perdido. Ves lo guardado a las {time}.',
  behindUnknown: 'La conexión es lenta o se ha perdido. Ves lo último que se guardó.',
  arriving: 'Ostrel está obteniendo el estado más reciente. Mientras tanto, ves lo último que se guardó.',
  offlineUnknown: 'Sin conexión. Ves lo último que se guardó.',
  proxyRefuses:
    'El proxy de tu red rechaza la conexión con Ostrel. Tu soporte informático puede permitirla o configurar las credenciales del proxy en este ordenador.',
  cut: {
    one: 'Hay {count} elemento más que esta lista no puede mostrar.',
    other: 'Hay {count} elementos más que esta lista no puede mostrar.',
  },
  unreadable: {
    one: '{count} elemento no se puede leer y falta aquí. Los demás están completos.',
    other: '{count} elementos no se pueden leer y faltan aquí. Los demás están completos.',
  },
  unreadableAutomations: {
    one: '{count} de tus automatizaciones no se puede leer. Si necesita tu aprobación, aquí nada la pide.',
    other:
      '{count} de tus automatizaciones no se pueden leer. Si necesitan tu aprobación, aquí nada la pide.',
  },
  refresh: 'Recargar',
  refreshed: 'Todo está al día.',
  refreshFailed: 'No se pudo conectar con el servicio de Ostrel. Comprueba tu conexión.',
  recovering: 'Renovando tu sesión. Tu acción espera hasta 30 segundos.',
  cancelRecovery: 'Cancelar la espera',
};
