/*
 * Covers speech in Portuguese: dictating, and the speech model that has to be on the computer
 * first. Under dictation are the steps of one recording and what can go wrong with it. Under model
 * are the state of the download, the buttons that steer it, the reasons it failed, and its
 * removal.
 */
import type { voice as source } from '../en/voice.ts';
import type { Translation } from '../message.ts';

/**
 * The about text promises that no audio leaves the computer for transcription, and removeText that
 * the model is fetched again at the next start; both hold only as long as the program behaves so.
 * {size} is filled in model.missing, which sits beside states and not in it. Of the failures,
 * integrity means a damaged download that is thrown aside, while runtime means the model is
 * present but could not be loaded.
 */
export const voice: Translation<typeof source> = {
  title: 'Voz',
  about:
    'Os ditados, as reuniões e as gravações anexadas são transcritos neste computador. Nenhum áudio sai dele para isso.',
  dictation: {
    start: 'Ditar',
    finish: 'Terminar o ditado',
    discard: 'Descartar o ditado',
    listening: 'A ouvir',
    transcribing: 'A transcrever o que disse',
    waiting: 'À espera do fim de outra transcrição',
    faults: {
      denied: 'Permita que o Ostrel use o microfone nas definições do sistema.',
      noMicrophone: 'Não foi possível abrir nenhum microfone. Verifique se há um ligado.',
      unavailable: 'Não foi possível iniciar o reconhecimento de voz neste computador.',
      nothingHeard: 'Não se ouviu nenhuma palavra. Tente mais perto do microfone.',
      failed: 'Não foi possível transcrever o que disse. Tente de novo.',
    },
  },
  model: {
    name: 'Modelo de voz',
    missing: 'O modelo de voz ainda não está neste computador. A transferência tem {size}.',
    states: {
      downloading: 'O modelo de voz está a ser transferido.',
      verifying: 'A transferência está a ser verificada.',
      loading: 'O modelo de voz está a ser testado.',
      paused: 'A transferência do modelo de voz está em pausa.',
      ready: 'O modelo de voz está pronto.',
    },
    failures: {
      download: 'Não foi possível transferir o modelo de voz. Verifique a ligação e tente de novo.',
      integrity: 'A transferência estava danificada e não é usada. Tente de novo.',
      'disk-space': 'Não há espaço suficiente para o modelo de voz. Liberte espaço e tente de novo.',
      unconfigured: 'Esta versão do Ostrel não tem de onde transferir o modelo de voz.',
      runtime: 'O modelo de voz está aqui, mas o reconhecimento de voz não o conseguiu carregar.',
    },
    unknown: 'Não foi possível ler o estado do modelo de voz.',
    download: 'Transferir',
    resume: 'Retomar',
    pause: 'Pausar',
    remove: 'Remover',
    removeTitle: 'Remover o modelo de voz?',
    removeText:
      'Nada poderá ser ditado nem transcrito até ser transferido de novo. O Ostrel fá-lo sozinho no próximo arranque.',
    notRemoved:
      'Não foi possível remover o modelo de voz. Se houver uma transcrição em curso, tente de novo depois.',
  },
};
