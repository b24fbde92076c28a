/*
 * Supplies the German wording for an agent that works on a task: starting it, answering it,
 * resetting it, turning a chat into a task and checking what the agent needs on this computer. Two
 * groups explain trouble at different moments: stages has one sentence for each step at which a
 * start can fail, and repair describes requirements before work begins. In repair, a caller can
 * combine a kind with a state, such as „Konnektor „{name}““ with „Bereit“. Keys like task_read and
 * permission-style state names are looked up as spelled, so they are part of the contract with
 * callers and not display text.
 */
import type { taskAgent as source } from '../en/task-agent.ts';
import type { Translation } from '../message.ts';

/**
 * Placeholders differ in the punctuation they must bring. In approvalText nothing stands between
 * {question} and the next sentence, so the question needs its own mark: „Darf ich senden?“ gives
 * „Darf ich senden? Die Einzelheiten stehen im Chat.“ In neededBy, {titles} is one slot, so
 * several titles have to be joined before they are filled in. Where no name is known, unnamed
 * replaces kinds, but it covers connectors and skills and has no entry for a folder. The
 * outcomeUnknown text asks for a look at what was done before a restart, because a second run
 * could repeat work already carried out.
 */
export const taskAgent: Translation<typeof source> = {
  openChat: 'Chat öffnen',
  openTask: 'Aufgabe öffnen',
  needsInstructions: 'Der Agent braucht Anweisungen',
  needsInstructionsText: 'Schreiben Sie unten, was er tun soll, und starten Sie ihn dann.',
  turnEnded: 'Ostrel wartet auf Ihre nächste Nachricht',
  turnNotEnded: 'Der Agent ist noch nicht fertig. Antworten Sie ihm zuerst in seinem Chat.',
  starting: 'Ostrel bereitet sich vor',
  approval: 'Ostrel bittet um Ihre Freigabe',
  approvalText: '{question} Die Einzelheiten stehen im Chat.',
  briefing: 'Hinweise an den Agenten',
  earlierResult: 'Ergebnis von „{title}“',
  prompts: {
    launch: 'Aus einer Aufgabe gestartet',
    wakeUp: 'Die Wartezeit ist vorbei',
    continuation: 'Nach einer Unterbrechung fortgesetzt',
  },
  stopped: 'Der Agent wurde gestoppt',
  elsewhere:
    'Der Chat liegt nicht auf diesem Computer. Antworten Sie dort, wo der Agent lief, oder starten Sie hier neu.',
  usageLimit:
    'Ein wöchentliches Nutzungslimit hat den Agenten gestoppt. Starten Sie neu, sobald es zurückgesetzt ist.',
  outcomeUnknown:
    'Es ist unklar, wie weit er gekommen ist. Sehen Sie nach, was er getan hat, bevor Sie neu starten.',
  notStarted: 'Der Agent konnte nicht starten',
  secret:
    'Die Anweisungen scheinen ein Passwort oder einen Schlüssel zu enthalten. Dieser Teil muss entfernt werden.',
  someNotStarted: 'Eine Aufgabe konnte nicht starten.',
  taskNotStarted: '„{title}“ konnte nicht starten.',
  stages: {
    task_read: 'Die Aufgabe konnte nicht gelesen werden. Versuchen Sie es erneut.',
    dependencies: 'Es fehlt ein Ordner, Konnektor oder Skill.',
    workspace:
      'Der Ordner liegt nicht auf diesem Computer. Verknüpfen Sie ihn auf der Seite „Dateien“ des Projekts.',
    runtime: 'Die Agenten sind auf diesem Computer noch nicht bereit. Versuchen Sie es gleich noch einmal.',
    catalog:
      'Das Modell oder ein Skill ist nicht verfügbar. Wählen Sie etwas anderes und starten Sie erneut.',
    claim: 'Der Dienst von Ostrel hat den Start nicht bestätigt. Versuchen Sie es erneut.',
    dispatch: 'Der Agent hat seine Anweisungen nicht erhalten. Starten Sie ihn erneut.',
  },
  reset: 'Agent zurücksetzen',
  resetTitle: 'Agent zurücksetzen?',
  resetText:
    'Der Agent wird gestoppt, und die Aufgabe gilt als nicht begonnen. Chat und Dateien bleiben erhalten.',
  model: 'Modell',
  otherModel: 'Ein Modell, das Sie nicht haben',
  missing: {
    skill: 'Ein Skill, den Sie nicht haben',
    connector: 'Ein Konnektor, den Sie nicht haben',
  },
  roles: {
    default: 'Standard',
    small: 'Schnelles Modell',
    reasoning: 'Gründliches Modell',
    writing: 'Modell zum Schreiben',
  },
  chatStates: {
    working: 'Arbeitet',
    waiting: 'Wartet auf Sie',
    failed: 'Fehlgeschlagen',
  },
  suggestTitle: 'Titel vorschlagen',
  titleHint: 'Leer lassen: Ostrel benennt sie nach der Beschreibung',
  noTitle: 'Es wurde kein besserer Titel gefunden.',
  renamed: 'In „{title}“ umbenannt',
  makeOfChat: 'Zur Aufgabe machen',
  madeOfChat: 'Dieser Chat ist jetzt eine Aufgabe.',
  notMadeOfChat: 'Der Chat konnte nicht zur Aufgabe gemacht werden.',
  repair: {
    title: 'Prüfen und reparieren',
    text: 'Das braucht der Agent, bevor er hier arbeiten kann.',
    ready: 'Alles, was der Agent braucht, ist da.',
    kinds: {
      workspace: 'Ordner „{name}“',
      connector: 'Konnektor „{name}“',
      skill: 'Skill „{name}“',
    },
    unnamed: {
      connector: 'Ein Konnektor',
      skill: 'Ein Skill',
    },
    states: {
      ready: 'Bereit',
      install: 'Wird für Sie eingerichtet',
      missing: 'Auf diesem Computer nicht gefunden',
      connect: 'Verbinden Sie Ihr Konto und prüfen Sie erneut',
      policy: 'Ihre Organisation stellt Ihnen das nicht bereit. Fragen Sie die Administration.',
      unavailable: 'Kann im Moment nicht eingerichtet werden',
    },
    neededBy: 'Für: {titles}',
    locate: 'Ordner suchen',
    fallback:
      'Wenn Sie diesen Ordner nicht haben, kann der Agent in einem anderen oder in Ihrem privaten Ordner arbeiten.',
    linkLater:
      'Sie können die Aufgabe jetzt annehmen. Sie startet hier, sobald Sie den Projektordner unter „Dateien“ verknüpft haben.',
    otherFolder: 'Mit anderem Ordner annehmen\u00A0…',
    noFolder: 'Ohne den Ordner annehmen',
    notLocated: 'Der Ordner konnte auf diesem Computer nicht verknüpft werden.',
    checkAgain: 'Erneut prüfen',
    setUp: 'Einrichten',
  },
};
