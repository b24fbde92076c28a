/*
 * Supplies the Spanish labels for the navigation.
 */
import type { navigation as source } from '../en/navigation.ts';
import type { Translation } from '../message.ts';

/**
 * "Seguimiento" means keeping track and is deliberately not a literal rendering.
 */
export const navigation: Translation<typeof source> = {
  monitor: 'Seguimiento',
  email: 'Correo',
  calendar: 'Calendario',
  map: 'Mapa',
};
