/*
 * Supplies the Spanish words shared across the window, such as buttons and relative days, together
 * with general messages for failed requests. "unknown" is the fault text that names no cause.
 */
import type { common as source } from '../en/common.ts';
import type { Translation } from '../message.ts';

/**
 * "offline" tells the user that trying again does nothing twice, which holds only as long as
 * repeated requests are recognised. The time hint uses the 24-hour form, 14:30.
 */
export const common: Translation<typeof source> = {
  cancel: 'Cancelar',
  close: 'Cerrar',
  back: 'Atrás',
  retry: 'Reintentar',
  save: 'Guardar',
  delete: 'Eliminar',
  copy: 'Copiar',
  copied: 'Copiado',
  loading: 'Cargando',
  today: 'Hoy',
  yesterday: 'Ayer',
  tomorrow: 'Mañana',
  more: 'Más acciones',
  search: 'Buscar',
  dismiss: 'Descartar',
  nobody: 'Nadie',
  timeUnread: 'Escribe una hora, como 14:30.',
  previousMonth: 'Mes anterior',
  panelWidth: 'Ancho del panel',
  nextMonth: 'Mes siguiente',
  notKept: 'Lo que has escrito se pierde si Ostrel se reinicia.',
  faults: {
    offline: 'El servicio de Ostrel no ha respondido. Inténtalo de nuevo: nada se hará dos veces.',
    auth_expired: 'Tu sesión ha terminado. Inicia sesión e inténtalo otra vez.',
    invalid_argument: 'Algo de lo que has escrito no es válido. Revísalo e inténtalo de nuevo.',
    storage_full: 'No queda espacio en el disco. Libera espacio y vuelve a intentarlo.',
    update_required: 'Actualiza Ostrel para continuar.',
    unknown: 'No ha funcionado. Inténtalo de nuevo.',
  },
};
