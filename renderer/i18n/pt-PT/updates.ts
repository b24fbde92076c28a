/*
 * Portuguese texts for updating the app, from looking for a version through fetching it to the
 * restart, with a way round through the browser when fetching gets stuck.
 */
import type { updates as source } from '../en/updates.ts';
import type { Translation } from '../message.ts';

/**
 * Two faults are easily mixed up: install is for an update that could not be installed, installer
 * for a browser that could not be opened. The advice in steps.stuck matches the label
 * fetchYourself, so they are best reworded together.
 */
export const updates: Translation<typeof source> = {
  required: 'O Ostrel precisa de uma atualização',
  progress: 'Progresso da atualização',
  steps: {
    looking: 'A procurar a versão mais recente.',
    fetching: 'A versão mais recente está a ser transferida. O seu trabalho está seguro.',
    ready: 'A versão mais recente já chegou. A instalação demora um momento e depois o Ostrel reinicia.',
    installing: 'A versão mais recente está a ser instalada. O Ostrel reinicia sozinho.',
    stuck: 'Não foi possível transferir a versão mais recente. Tente de novo ou transfira-a no navegador.',
  },
  install: 'Instalar e reiniciar',
  fetchYourself: 'Transferir no navegador',
  look: 'Procurar atualizações',
  downloading: 'A transferir a atualização…',
  newest: 'Tem a versão mais recente.',
  ready: 'Há uma versão mais recente pronta.',
  faults: {
    install: 'Não foi possível instalar a atualização. Tente de novo.',
    installer: 'Não foi possível abrir o navegador. Tente de novo.',
    look: 'O Ostrel não conseguiu procurar atualizações.',
    download: 'Não foi possível transferir a versão mais recente.',
  },
};
