/*
 * Contains the Dutch wording for a step-by-step introduction to the app, plus notices about work
 * that has moved and a project that became private. Most steps pair a short heading with an
 * explanation under the same key plus `Text`, such as `map` and `mapText`, so both have to be
 * changed together when a step changes.
 */
import type { brief as source } from '../en/brief.ts';
import type { Translation } from '../message.ts';

/**
 * `{step}` and `{steps}` are separate places: 2 and 5 give "Stap 2 van 5". `{people}` takes a
 * single string or number, so a list of names must be joined before it is passed in.
 */
export const brief: Translation<typeof source> = {
  news: 'Wat is er nieuw',
  step: 'Stap {step} van {steps}',
  skip: 'Overslaan',
  next: 'Volgende',
  start: 'Aan het werk',
  preview: 'Voorbeeld',
  welcome: 'Welkom',
  hello: 'Welkom bij Ostrel',
  helloText: 'Plan werk met je collega’s en geef delen ervan aan agents.',
  look: 'Maak het van jou',
  lookText: 'Elk palet heeft zijn eigen plek. Je kunt alles later wijzigen in de instellingen.',
  day: 'Je dag in één oogopslag',
  dayText: 'Start toont je afspraken en wat af moet. Wat op jou wacht, is geel gemarkeerd.',
  map: 'De kaart van een project',
  mapText: 'Bekijk elke workflow van een project fase voor fase, en wat hem voedt.',
  monitor: 'Alles op één bord',
  monitorText: 'De monitor toont waar elk item staat, wie het heeft en welk item jou nodig heeft.',
  itemChat: 'Een chat voor elk item',
  itemChatText:
    'Open een item en praat erover. De agent kent de taken en zegt het als er een jou nodig heeft.',
  roles: 'Iedereen heeft een rol',
  rolesText: 'De rol in een project bepaalt wie alles wijzigt, wie aan taken werkt en wie alleen meekijkt.',
  runners: 'Jij bepaalt wat hier draait',
  runnersText: 'Een automatisering die een collega voor jouw computer instelt, wacht op je goedkeuring.',
  first: 'Schrijf mijn dagoverzicht',
  moved: 'Waar je werk nu staat',
  movedText: 'Wat je had voordat er projecten waren, is hierover verdeeld.',
  unshared: '‘{name}’ is nu privé. Doen niet meer mee: {people}.',
};
