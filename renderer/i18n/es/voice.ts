/*
 * Contains the Spanish text for speech recognition on the computer, in two halves: dictation by
 * the user, and the speech model that transcription depends on. Each half keeps its progress texts
 * apart from its failure texts, so a state and a fault are looked up in different groups.
 */
import type { voice as source } from '../en/voice.ts';
import type { Translation } from '../message.ts';

/**
 * The missing text has no unit of its own, so {size} must bring one: "500 MB" gives "La descarga
 * ocupa 500 MB." The key 'disk-space' is quoted because a hyphen is not allowed in a bare property
 * name, and it has to be read with brackets. The removeText message promises that the model is
 * downloaded again at the next start, so it must change if that behaviour does.
 */
export const voice: Translation<typeof source> = {
  title: 'Voz',
  about:
    'Los dictados, las reuniones y las grabaciones adjuntas se transcriben en este ordenador. Ningún audio sale de él para ello.',
  dictation: {
    start: 'Dictar',
    finish: 'Terminar el dictado',
    discard: 'Descartar el dictado',
    listening: 'Escuchando',
    transcribing: 'Transcribiendo lo que has dicho',
    waiting: 'Esperando a que termine otra transcripción',
    faults: {
      denied: 'Permite a Ostrel usar el micrófono en los ajustes del sistema.',
      noMicrophone: 'No se pudo abrir ningún micrófono. Comprueba que haya uno conectado.',
      unavailable: 'No se pudo iniciar el reconocimiento de voz en este ordenador.',
      nothingHeard: 'No se ha oído ninguna palabra. Inténtalo más cerca del micrófono.',
      failed: 'No se pudo transcribir lo que has dicho. Inténtalo de nuevo.',
    },
  },
  model: {
    name: 'Modelo de voz',
    missing: 'El modelo de voz aún no está en este ordenador. La descarga ocupa {size}.',
    states: {
      downloading: 'El modelo de voz se está descargando.',
      verifying: 'La descarga se está comprobando.',
      loading: 'El modelo de voz se está probando.',
      paused: 'La descarga del modelo de voz está en pausa.',
      ready: 'El modelo de voz está listo.',
    },
    failures: {
      download: 'No se pudo descargar el modelo de voz. Comprueba tu conexión e inténtalo de nuevo.',
      integrity: 'La descarga estaba dañada y no se usa. Inténtalo de nuevo.',
      'disk-space': 'No hay espacio suficiente para el modelo de voz. Libera espacio e inténtalo de nuevo.',
      unconfigured: 'Esta versión de Ostrel no tiene de dónde descargar el modelo de voz.',
      runtime: 'El modelo de voz está aquí, pero el reconocimiento de voz no pudo cargarlo.',
    },
    unknown: 'No se pudo leer el estado del modelo de voz.',
    download: 'Descargar',
    resume: 'Reanudar',
    pause: 'Pausar',
    remove: 'Quitar',
    removeTitle: '¿Quitar el modelo de voz?',
    removeText:
      'No se podrá dictar ni transcribir nada hasta que se descargue de nuevo. Ostrel lo hará por sí solo en el próximo inicio.',
    notRemoved: 'No se pudo quitar el modelo de voz. Si hay una transcripción en curso, inténtalo después.',
  },
};
