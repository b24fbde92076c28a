import type { shell as source } from '../en/shell.ts';
import type { Translation } from '../message.ts';

export const shell: Translation<typeof source> = {
  navigation: 'Navegación',
  openNavigation: 'Abrir la navegación',
  fold: 'Plegar la navegación',
  unfold: 'Desplegar la navegación',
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
  signOutFailed: 'Has cerrado la sesión aquí, pero no se pudo avisar a la nube.',
  organizationFailed: 'No se pudo abrir la organización. Inténtalo de nuevo en un momento.',
  agentsNotSetUp: 'Los agentes aún no están configurados. Todo lo demás está listo.',
  brokenView: 'Esta vista ha dejado de funcionar',
  brokenViewText: 'Lo demás sigue funcionando. El texto guardado no se ha perdido.',
  offline: 'Sin conexión. Ves lo guardado a las {time}.',
  behind: 'La conexión es lenta o se ha perdido. Ves lo guardado a las {time}.',
  offlineUnknown: 'Sin conexión. Ves lo último que se guardó.',
};
