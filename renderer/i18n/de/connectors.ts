/*
 * Supplies the German wording for a member's connectors: the list with its states, connecting and
 * disconnecting, permissions for tools, and two ways of proving who one is. The signIn texts send
 * the member to the browser while an agent waits, whereas the login texts ask for a user name or
 * token directly. Short state labels sit in status, and longer advice sits in remarks, so
 * authorizing appears in both with different wording. The object is plain data whose shape is
 * taken from the English texts through a type.
 */
import type { connectors as source } from '../en/connectors.ts';
import type { Translation } from '../message.ts';

/**
 * Some texts depend on others. tools.actsUnasked quotes the choice „Fragen“, so it has to change
 * together with the label in tools.ask. login.local and login.cloud make opposite statements about
 * where credentials are kept, encrypted on this computer or not on it, and must not be swapped.
 * login.sharedRejected sends the member to the administration, because a shared login is not
 * theirs to replace. In login.domain the doubled backslash is an escape: the source DOMÄNE\\name
 * is shown as DOMÄNE\name, and a single one would be lost before the n, turning both into a line
 * break.
 */
export const connectors: Translation<typeof source> = {
  title: 'Konnektoren',
  text: 'Über Konnektoren erreichen Agenten die anderen Systeme Ihrer Organisation, mit Ihrem eigenen Konto.',
  brief: 'Verbinden Sie Ihre Dienste',
  briefText: 'Agenten können mit dem arbeiten, was Sie verbinden. Das geht auch später in den Einstellungen.',
  none: 'Noch keine Konnektoren',
  noneText: 'Die Administration legt fest, welche Konnektoren Sie nutzen dürfen.',
  failed: 'Die Konnektoren konnten nicht geladen werden',
  offline: 'Konnektoren brauchen eine Verbindung zum Dienst von Ostrel.',
  connect: 'Verbinden',
  reconnect: 'Erneut anmelden',
  changeLogin: 'Zugangsdaten ändern',
  openAgain: 'Seite erneut öffnen',
  disconnect: 'Trennen',
  disconnectTitle: '{name} trennen?',
  disconnectText:
    'Agenten und Automationen können Ihr Konto dort erst wieder nutzen, wenn Sie es erneut verbinden. Im Dienst selbst wird nichts gelöscht.',
  status: {
    available: 'Nicht verbunden',
    authorizing: 'Anmeldung läuft',
    connected: 'Verbunden',
    saved: 'Zugang gespeichert',
    error: 'Anmeldung nötig',
    unavailable: 'Nicht verfügbar',
  },
  remarks: {
    ambiguous:
      'Sie haben mehrere Verbindungen, die sich widersprechen. Bitten Sie die Administration, eine zu entfernen.',
    pendingDisconnect: 'Die Verbindung endet, sobald Ihre Organisation ihre Änderungen veröffentlicht.',
    authorizing: 'Schließen Sie die Anmeldung im Browser ab.',
    shared: 'Nutzt ein gemeinsames Konto Ihrer Organisation.',
    local: 'Läuft auf diesem Computer.',
    needsAdministrator: 'Die Administration muss die Einrichtung noch abschließen.',
  },
  faults: {
    forbidden: 'Ihre Organisation erlaubt das nicht mehr.',
    conflict: 'Inzwischen hat sich etwas geändert. Prüfen Sie es und versuchen Sie es erneut.',
    unknown: 'Das hat nicht geklappt. Versuchen Sie es erneut.',
  },
  tools: {
    open: 'Werkzeuge',
    title: 'Werkzeuge von {name}',
    text: 'Wählen Sie, was Agenten auf diesem Computer ohne Rückfrage tun dürfen.',
    allow: 'Erlauben',
    ask: 'Fragen',
    block: 'Sperren',
    acts: 'Handelt in Ihrem Namen.',
    actsUnasked: 'Handelt in Ihrem Namen. Agenten benutzen es ungefragt, bis Sie „Fragen“ wählen.',
    alwaysAsks: 'Dieses Werkzeug fragt immer, bevor es läuft.',
    none: 'Keine Werkzeuge gefunden',
    more: 'Es gibt weitere Werkzeuge. Sie finden sie über die Suche.',
    failed: 'Die Werkzeuge konnten nicht geladen werden',
    failedText: 'Wenn es wieder passiert, melden Sie sich beim Konnektor neu an.',
    notSaved: 'Ihre Wahl wurde nicht gespeichert.',
  },
  signIn: {
    title: '{name} verbinden',
    text: 'Ein Agent möchte {name} mit Ihrem Konto nutzen. Er wartet, bis Sie sich angemeldet haben.',
    againTitle: 'Erneut bei {name} anmelden',
    againText:
      'Ihre Anmeldung bei {name} ist abgelaufen. Der Agent macht weiter, sobald Sie sich erneut angemeldet haben.',
    waiting:
      'Schließen Sie die Anmeldung bei {name} im Browser ab. Dieses Fenster schließt sich dann von selbst.',
    retry: 'Es gibt noch keine funktionierende Verbindung. Melden Sie sich im Browser an, um fortzufahren.',
    open: 'Anmelden',
    check: 'Erneut prüfen',
    notNow: 'Nicht jetzt',
  },
  login: {
    title: 'Ihre Zugangsdaten für {name}',
    missing: '{name} braucht Ihre eigenen Zugangsdaten.',
    rejected: '{name} hat Ihre gespeicherten Zugangsdaten abgelehnt.',
    update: 'Dies ersetzt Ihre gespeicherten Zugangsdaten für {name}.',
    local: 'Sie werden verschlüsselt auf diesem Computer gespeichert; Agenten sehen sie nie.',
    cloud:
      'Der Dienst von Ostrel verwahrt sie für Sie. Sie werden nicht auf diesem Computer gespeichert; Agenten sehen sie nie.',
    username: 'Benutzername',
    domain: 'Mit Domäne, als DOMÄNE\\name oder name@domäne.',
    colon: 'Ein Benutzername darf keinen Doppelpunkt enthalten.',
    token: 'Schlüssel oder Token',
    notSaved:
      'Die Zugangsdaten konnten auf diesem Computer nicht gespeichert werden. Prüfen Sie, ob der Schlüsselbund entsperrt ist, und versuchen Sie es erneut.',
    sharedRejected:
      '{name} hat die gemeinsamen Zugangsdaten abgelehnt. Bitten Sie die Administration, sie zu erneuern.',
  },
};
