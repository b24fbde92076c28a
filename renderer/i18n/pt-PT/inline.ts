/*
 * European Portuguese texts for fields an agent places in a conversation; the label 'Data' becomes
 * 'Data (obrigatório)' when it is required.
 */
import type { inline as source } from '../en/inline.ts';
import type { Translation } from '../message.ts';

export const inline: Translation<typeof source> = {
  send: 'Enviar',
  sent: 'Enviado como mensagem',
  required: 'Este campo é obrigatório.',
  requiredLabel: '{label} (obrigatório)',
  yes: 'Sim',
  no: 'Não',
  unreadable: 'Esta versão do Ostrel não consegue mostrar o que o agente colocou aqui.',
};
