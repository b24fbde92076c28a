/*
 * Gives the German texts for a stepped introduction: its navigation, the pages about the product,
 * the notices on moved or unshared work, and the sample phrases under scene.
 */
import type { brief as source } from '../en/brief.ts';
import type { Translation } from '../message.ts';

/**
 * Most pages pair a heading with a longer text under the same name plus Text, as in map and
 * mapText, so change both together. With step 2 and steps 5, step reads "Schritt 2 von 5". The
 * voice varies on purpose of grammar: the reader is addressed as Sie, first speaks as the user
 * ("Meinen"), and scene.request uses the informal imperative of an order.
 */
export const brief: Translation<typeof source> = {
  news: 'Neuigkeiten',
  step: 'Schritt {step} von {steps}',
  skip: 'Überspringen',
  next: 'Weiter',
  start: 'Loslegen',
  preview: 'Vorschau',
  welcome: 'Willkommen',
  hello: 'Willkommen bei Ostrel',
  helloText: 'Planen Sie Arbeit mit Ihren Kolleginnen und Kollegen und geben Sie Teile davon an Agenten ab.',
  look: 'So, wie es Ihnen gefällt',
  lookText:
    'Zu jeder Farbe gehört eine eigene Landschaft. Alles lässt sich später in den Einstellungen ändern.',
  day: 'Ihr Tag auf einen Blick',
  dayText: 'Die Startseite zeigt Ihre Termine und was fällig ist. Was auf Sie wartet, ist gelb markiert.',
  map: 'Die Übersicht eines Projekts',
  mapText: 'Sehen Sie jeden Workflow eines Projekts Phase für Phase und was in ihn einfließt.',
  monitor: 'Alles auf einem Board',
  monitorText: 'Das Board zeigt, wo jeder Eintrag steht, wer ihn hat und welcher Sie braucht.',
  itemChat: 'Ein Chat für jeden Eintrag',
  itemChatText:
    'Öffnen Sie einen Eintrag und sprechen Sie darüber. Der Agent kennt seine Aufgaben und sagt Ihnen, wenn eine Sie braucht.',
  roles: 'Alle haben eine Rolle',
  rolesText: 'Die Rolle im Projekt bestimmt, wer alles ändert, wer an Aufgaben arbeitet und wer nur zusieht.',
  runners: 'Sie bestimmen, was hier läuft',
  runnersText: 'Eine Automation, die jemand für Ihren Computer einrichtet, wartet auf Ihre Freigabe.',
  first: 'Meinen Tagesüberblick schreiben',
  moved: 'Wo Ihre Arbeit jetzt ist',
  movedText: 'Ihre bisherige Arbeit wurde in diese Projekte einsortiert.',
  unshared: '„{name}“ ist jetzt privat. Nicht mehr dabei: {people}.',
  scene: {
    offer: 'Angebot prüfen',
    invitation: 'Einladung schreiben',
    room: 'Raum buchen',
    draft: 'Entwurf',
    review: 'Prüfung',
    ready: 'Fertig',
    question: 'Welcher Tag passt Ihnen?',
    request: 'Lade unsere Kunden ein',
  },
};
