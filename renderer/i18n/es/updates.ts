/*
 * Spanish wording for updating the app, both as a required step with progress and as a check the
 * user starts. The steps group follows the order looking, fetching, ready, installing, with stuck
 * as the way out when the download fails.
 */
import type { updates as source } from '../en/updates.ts';
import type { Translation } from '../message.ts';

/**
 * The faults are easy to mix up: install reports a failed installation, while installer reports
 * that the browser did not open, which belongs with fetchYourself.
 */
export const updates: Translation<typeof source> = {
  required: 'Ostrel necesita una actualización',
  progress: 'Progreso de la actualización',
  steps: {
    looking: 'Se está buscando la versión más reciente.',
    fetching: 'Se está descargando la versión más reciente. Tu trabajo está a salvo.',
    ready: 'La versión más reciente ya está aquí. Se instala en un momento y Ostrel se reinicia.',
    installing: 'Se está instalando la versión más reciente. Ostrel se reinicia solo.',
    stuck: 'No se pudo descargar la versión más reciente. Inténtalo de nuevo o descárgala en el navegador.',
  },
  install: 'Instalar y reiniciar',
  fetchYourself: 'Descargarla en el navegador',
  look: 'Buscar actualizaciones',
  downloading: 'Descargando la actualización…',
  newest: 'Tienes la versión más reciente.',
  ready: 'Hay una versión más reciente lista.',
  faults: {
    install: 'No se pudo instalar la actualización. Inténtalo de nuevo.',
    installer: 'No se pudo abrir el navegador. Inténtalo de nuevo.',
    look: 'Ostrel no pudo buscar actualizaciones.',
    download: 'No se pudo descargar la versión más reciente.',
  },
};
