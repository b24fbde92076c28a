/**
 * Supplies the surface's few texts in the language of the surrounding document. `labels` looks up
 * the first two characters of the root element's `lang` on each call, so "de-AT" finds "de", and
 * an empty or unlisted language gets English.
 */
type Labels = Readonly<Record<'page' | 'ok' | 'cancel', string>>;

const ENGLISH: Labels = { page: 'Embedded page. Press F6 to leave it.', ok: 'OK', cancel: 'Cancel' };
const LABELS: Readonly<Record<string, Labels>> = {
  de: { page: 'Eingebettete Seite. Mit F6 verlassen.', ok: 'OK', cancel: 'Abbrechen' },
  es: { page: 'Página integrada. Pulsa F6 para salir.', ok: 'Aceptar', cancel: 'Cancelar' },
  fr: { page: 'Page intégrée. Appuyez sur F6 pour la quitter.', ok: 'OK', cancel: 'Annuler' },
  nl: { page: 'Ingesloten pagina. Druk op F6 om deze te verlaten.', ok: 'OK', cancel: 'Annuleren' },
  pt: { page: 'Página incorporada. Prima F6 para sair.', ok: 'OK', cancel: 'Cancelar' },
};

export function labels(): Labels {
  return LABELS[document.documentElement.lang.slice(0, 2)] ?? ENGLISH;
}
