/*
 * Holds the German help articles, one entry per topic with a title and a text, as plain data that
 * runs no logic. Names in braces, such as {shell.home}, are keys of window labels, so that an
 * article need not repeat the wording of a button. The articles test pulls these keys out of each
 * text and expects the same ones as in the English article of that topic. A key added, dropped or
 * misspelt here alone therefore fails that test. The import is of a type only and disappears at
 * run time, so loading this module brings in nothing else.
 */
import type { Articles } from './index.ts';

/**
 * Topics stand in the English order, from start to safety, because the test compares them by
 * position. Inside a text the order of labels is free: safety names shell.settings before
 * chats.settings.permissions, and both languages are sorted to chats.settings.permissions,
 * shell.settings before they are compared. Titles are not searched for labels, so a key put there
 * would go unchecked. The sentences are built around the labels: "Die {library.title}" needs a
 * feminine singular, and "{library.kinds.task_template} beschreiben" needs a plural. Whoever
 * renames such a label in German should read these sentences again, since no test sees the
 * grammar. Readers are addressed as "Sie" throughout.
 */
export const articles: Articles = {
  start: {
    title: 'Sich zurechtfinden',
    text: `In Ostrel planen Sie Arbeit mit Ihrem Team und geben Teile davon an Agenten ab. Die Navigation hat drei Gruppen: Eigenes, das aktuelle Projekt und Ihre Organisation.

- {shell.home} zeigt die heutigen Termine und was fällig ist.
- {shell.pending} sammelt, was auf Sie wartet: Fragen, Freigaben, Prüfungen und Fehler. Die gelbe Zahl sagt, wie viel.
- {shell.settings} und {shell.signOut} stehen im Menü unter Ihrem Namen.

Wenn Sie das Fenster schließen, läuft Ostrel weiter, und die Agenten arbeiten weiter. Bricht die Verbindung ab, sehen Sie den zuletzt gespeicherten Stand.`,
  },
  chats: {
    title: 'Mit einem Agenten chatten',
    text: `Ein Chat eignet sich für Arbeit, bei der Sie zusehen möchten.

1. Öffnen Sie {chats.title} und wählen Sie {chats.newChat}.
2. Sagen Sie, was Sie brauchen und wie ein gutes Ergebnis aussieht.
3. Hängen Sie Dateien an, erwähnen Sie mit @ eine Datei aus dem Ordner des Chats oder wählen Sie mit / einen Skill.

Sie können schreiben, während der Agent arbeitet: Ihre Nachricht kommt in die Warteschlange. {chats.composer.stop} beendet die Antwort. Chats bleiben auf diesem Computer, Ihr Team sieht sie nicht. Nur im Chat einer Aufgabe werden die Antworten des Agenten auch als Kommentare zur Aufgabe gespeichert.`,
  },
  tasks: {
    title: 'Aufgaben für Menschen und Agenten',
    text: `Eine Aufgabe ist ein Stück Arbeit, für das jemand zuständig ist. Anders als ein Chat zeigt sie den Beteiligten, wie weit sie ist.

1. Öffnen Sie {tasks.title} und wählen Sie {tasks.newTask}.
2. Legen Sie unter {tasks.doneBy} fest, ob Sie oder ein Agent sie erledigen.
3. Geben Sie einem Agenten {tasks.instructions} wie jemandem, der neu im Team ist.

Ein Agent arbeitet auf dem Computer der zuständigen Person, solange Ostrel dort läuft. Hat er eine Frage oder muss sein Ergebnis geprüft werden, erscheint die Aufgabe unter {shell.pending}.`,
  },
  projects: {
    title: 'Projekte, Rollen und Gedächtnis',
    text: `Ein Projekt enthält die Aufgaben, Workflows und Dateien, die zusammengehören. Ihr privates Projekt gehört nur Ihnen. In einem geteilten haben alle eine Rolle, die Sie unter {people.title} finden:

- {people.roles.manager}: ändert alles, auch Personen und Einstellungen.
- {people.roles.editor}: ändert alle Aufgaben und vergibt sie.
- {people.roles.collaborator}: legt Aufgaben an und bearbeitet die eigenen.
- {people.roles.viewer}: sieht alles und ändert nichts.

Ist {projects.settings.memory} unter {projects.settings.title} eingeschaltet, merken sich Agenten, was sie im Projekt lernen. Beim Ausschalten wird das Gelernte gelöscht.`,
  },
  workflows: {
    title: 'Workflows, Übersicht und Board',
    text: `Ein Workflow ist ein Ablauf, der sich wiederholt, etwa die Aufnahme eines Lieferanten. Jeder Lieferant ist ein Eintrag, der die Phasen durchläuft, und jede Phase hat ihre Aufgaben.

- {navigation.map} zeigt alle Workflows des Projekts mit der Zahl der Einträge je Phase.
- {navigation.monitor} zeigt einen Workflow mit seinen Phasen als Spalten. Öffnen Sie eine Karte, um ihre Aufgaben zu sehen, oder wählen Sie {boards.moveTo} in ihrem Menü.
- {workflows.title} listet auf, was läuft und wie weit es ist.

Die Zeile am unteren Rand öffnet einen Chat zu dem, was Sie sehen. Auch ein Eintrag hat seinen eigenen Chat: Öffnen Sie ihn und wählen Sie {chats.area.item}.`,
  },
  automations: {
    title: 'Automationen',
    text: `Eine Automation startet eine Vorlage von selbst, zum Beispiel jeden Montag um neun einen Bericht.

1. Öffnen Sie {projects.part.automations} und wählen Sie {automations.new}.
2. Legen Sie {automations.template} und {automations.schedule} fest.

Sie läuft auf dem Computer eines Mitglieds, also muss Ostrel dort laufen. Richtet jemand eine für Ihren Computer ein, werden Sie zuerst gefragt und sehen, was sie liest und was sie ändern darf. Konnte eine nicht starten, steht sie mit dem Grund über der Liste.`,
  },
  library: {
    title: 'Vorlagen und Skills',
    text: `Die {library.title} bewahrt auf, was Sie wieder verwenden möchten.

- {library.kinds.task_template} beschreiben ein Stück Arbeit.
- {library.kinds.workflow_template} beschreiben einen Ablauf aus mehreren Aufgaben.
- {library.kinds.skill} bringen Agenten bei, wie man etwas bei Ihnen macht, etwa ein Angebot schreiben.

Eine Vorlage sagt, was zu tun ist; ein Skill sagt, wie. Mit {library.share} bieten Sie Eigenes jemandem an. Um Fremdes zu ändern, wählen Sie zuerst {library.fork}.`,
  },
  connectors: {
    title: 'Konnektoren, E-Mail und Kalender',
    text: `Über einen Konnektor arbeiten Agenten mit einem anderen System Ihrer Organisation. Welche Sie nutzen dürfen, entscheidet die Administration.

1. Öffnen Sie {shell.settings}, dann {connectors.title}.
2. Wählen Sie {connectors.connect} und melden Sie sich an.

Sind Postfach und Kalender verbunden, finden Sie sie unter {navigation.email} und {navigation.calendar}. Schreiben Sie nie ein Passwort in einen Chat: Braucht ein Konnektor eines, fragt Ostrel in einem eigenen Dialog.`,
  },
  safety: {
    title: 'Was Agenten dürfen',
    text: `Ein Agent hat nie mehr Rechte als Sie. Ihre Organisation legt fest, was er allein darf, wofür er fragen muss und was er nie darf.

Wenn er fragt, zeigt eine Karte über dem Nachrichtenfeld genau, was geschehen würde. Lesen Sie sie, bevor Sie antworten: Eine einmalige Erlaubnis gilt nur für diese Aktion.

Dauerhafte Erlaubnisse nehmen Sie in {shell.settings} unter {chats.settings.permissions} zurück. Agenten können sich irren, prüfen Sie Wichtiges also, bevor Sie es weitergeben.`,
  },
};
