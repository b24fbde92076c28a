/*
 * Supplies the German wording for connecting an OData service, choosing the data sets agents may
 * read, and later changing that choice or the shared login. The entries run roughly in the order
 * of the work: address and kind of login, reading the service, choosing, testing, naming, saving
 * as a draft. Nested groups hold the labels of alternatives, and failures holds the sentences for
 * what can go wrong on the way. There is no logic here. The English module is imported as a type,
 * so it shapes the object without being loaded by this import at run time.
 */
import type { connectorSetup as source } from '../en/connector-setup.ts';
import type { Translation } from '../message.ts';

/**
 * Names in braces are placeholders and must keep their spelling, though the words around them may
 * move. Counts follow a colon where that avoids plural forms: 1 and 5 both fit "Gewählte
 * Datenbestände: {count}". The 128 in too_many_tools is written into the sentence, unlike {most}
 * in tooMany, so a different limit means editing the text. Keep two pairs of promises apart: a
 * login typed during setup is described as not stored, a shared one as stored once its test
 * succeeds; a new connector waits as a draft, while an updated selection applies at once to every
 * member.
 */
export const connectorSetup: Translation<typeof source> = {
  title: 'Konnektoren auf den Computern der Mitglieder',
  text: 'Für Dienste, die nur aus dem Netz Ihrer Organisation erreichbar sind. Das sieht nur die Administration.',
  add: 'OData-Dienst einrichten',
  serviceText:
    'Dieser Computer liest, was der Dienst anbietet. Die Zugangsdaten dienen nur dazu und für einen Test und werden nicht gespeichert.',
  address: 'Adresse des Dienstes',
  loginKind: 'Art der Anmeldung',
  kinds: {
    windows: 'Windows-Anmeldung',
    basic: 'Benutzername und Passwort',
    bearer: 'Bearer-Token',
    api_key: 'API-Schlüssel',
    none: 'Keine Anmeldung',
  },
  header: 'Header für den Schlüssel',
  headerFault: 'Verwenden Sie „api-key“ oder einen Namen, der mit „x-“ beginnt.',
  read: 'Dienst auslesen',
  dataSets: 'Datenbestände',
  dataText: 'Wählen Sie die Datenbestände, die Agenten lesen dürfen. Ändern können sie darin nichts.',
  noDataSets: 'Dieser Dienst hat keinen Datenbestand, den Agenten lesen könnten.',
  chooseAll: 'Alle wählen',
  chooseNone: 'Keine wählen',
  noneFound: 'Kein Datenbestand heißt so.',
  more: 'Es gibt weitere. Die Suche findet sie.',
  chosen: 'Gewählt: {chosen} von {offered}',
  tooMany: 'Wählen Sie höchstens {most}.',
  skipped: 'Funktionen und Datenbestände, die nicht angeboten werden können: {count}',
  testWith: 'Testen mit',
  test: 'Testen und weiter',
  tested: 'Der Test hat geklappt. Aus {name} gelesene Datensätze: {rows}',
  name: 'Name des Konnektors',
  nameTaken: 'Ein anderer Konnektor hat diesen Namen.',
  description: 'Beschreibung',
  descriptionNote: 'Optional. Sie sagt Mitgliedern und Agenten, wozu der Konnektor dient.',
  tools: {
    query: 'Abfragen und exportieren',
    per_data_set: 'Eines je Datenbestand',
  },
  toolsText: {
    query:
      'Agenten können alle gewählten Datenbestände zählen, abfragen und exportieren. Die Auswahl lässt sich später ändern.',
    per_data_set:
      'Jeder Datenbestand lässt sich einzeln erlauben. Es gibt keine Exporte, und die Auswahl lässt sich hier nicht ändern.',
  },
  propose: 'Als Entwurf speichern',
  proposed:
    '{name} ist als Entwurf gespeichert. Mitglieder können den Konnektor nutzen, sobald die Administration ihn in der Webanwendung von Ostrel aktiviert.',
  leaveTitle: 'Einrichtung verlassen?',
  leaveText: 'Ihre Eingaben und Ihre Auswahl bleiben nicht erhalten.',
  leave: 'Verlassen',
  updateTitle: 'Datenbestände von {name}',
  updateText:
    'Ihre Auswahl ersetzt die bisherige sofort, für alle Mitglieder. Gewählte Datenbestände: {count}',
  update: 'Aktualisieren',
  updated: '{name} ist für alle Mitglieder aktualisiert.',
  sharedLogin: 'Gemeinsame Zugangsdaten',
  sharedTitle: 'Gemeinsame Zugangsdaten für {name}',
  sharedText:
    'Die Computer aller Mitglieder nutzen dann diese Zugangsdaten, und selbst eingegebene werden entfernt. Gespeichert wird nur, wenn der Test klappt.',
  testAndSave: 'Testen und speichern',
  sharedSaved: 'Alle Mitglieder nutzen jetzt die gemeinsamen Zugangsdaten für {name}.',
  failures: {
    address_invalid:
      'Geben Sie die vollständige Adresse ein, mit https:// oder http:// und ohne Zugangsdaten, „?“ oder „#“.',
    address_not_allowed:
      'Diese Adresse ist nicht erlaubt. Konnektoren erreichen nicht diesen Computer selbst und nutzen http:// nur in einem privaten Netz.',
    address_not_found:
      'Kein Server heißt so. Prüfen Sie die Adresse und Ihre Verbindung zum Netz der Organisation.',
    certificate_untrusted:
      'Dieser Computer vertraut dem Zertifikat des Dienstes nicht. Fragen Sie dessen Betreiber.',
    definition_refused:
      'Daraus lässt sich kein Konnektor machen. Prüfen Sie den Namen und die gewählten Datenbestände.',
    basic_requires_https:
      'Benutzername und Passwort gehen nur an eine Adresse mit https://. Es wurde nichts gesendet.',
    too_many_tools:
      'Ein Werkzeug je Datenbestand geht bei höchstens 128 Datenbeständen. Wählen Sie weniger oder die andere Art von Werkzeugen.',
    login_rejected: 'Der Dienst hat diese Zugangsdaten nicht angenommen.',
    not_odata: 'Unter dieser Adresse gibt es keinen OData-Dienst.',
    not_permitted: 'Das kann nur die Administration dieser Organisation.',
    proposal_failed: 'Der Dienst von Ostrel konnte das nicht ausführen. Versuchen Sie es erneut.',
    setup_expired: 'Die Zeit für die Einrichtung ist abgelaufen. Lesen Sie den Dienst erneut aus.',
    test_failed:
      'Der Dienst hat im Test keine Datensätze geliefert. Testen Sie mit einem anderen Datenbestand.',
    test_required: 'Testen Sie zuerst einen Datenbestand.',
    too_large:
      'Der Dienst beschreibt mehr, als Ostrel lesen kann. Nehmen Sie einen Dienst mit weniger Datenbeständen.',
    unexpected_status:
      'Der Dienst hat unerwartet geantwortet, etwa mit einer Weiterleitung. Prüfen Sie die Adresse.',
    unreachable: 'Der Dienst antwortet nicht. Prüfen Sie Ihre Verbindung zum Netz der Organisation.',
    update_conflict: 'Jemand hat den Konnektor inzwischen geändert. Versuchen Sie es erneut.',
    update_unsupported: 'Die Datenbestände dieses Konnektors lassen sich hier nicht ändern.',
    shared_login_conflict:
      'Der Konnektor wurde inzwischen geändert. Schließen Sie den Dialog und öffnen Sie ihn erneut.',
    shared_login_load_failed: 'Der Konnektor konnte nicht geladen werden. Versuchen Sie es erneut.',
    shared_login_save_failed:
      'Der Test hat geklappt, aber die Zugangsdaten konnten nicht gespeichert werden. Versuchen Sie es erneut.',
    shared_login_unsupported: 'Für diesen Konnektor kann es keine gemeinsamen Zugangsdaten geben.',
  },
};
