/*
 * Supplies the Spanish texts for small forms that an agent places in a chat.
 */
import type { inline as source } from '../en/inline.ts';
import type { Translation } from '../message.ts';

/**
 * "required" is a full sentence, while "requiredLabel" adds the same notice to a field's {label}.
 */
export const inline: Translation<typeof source> = {
  send: 'Enviar',
  sent: 'Enviado como mensaje',
  required: 'Este campo es obligatorio.',
  requiredLabel: '{label} (obligatorio)',
  yes: 'Sí',
  no: 'No',
  unreadable: 'Esta versión de Ostrel no puede mostrar lo que el agente ha puesto aquí.',
};
