/*
 * Provides the Dutch texts for setting up an OData connector: entering the address and way of
 * logging in, reading the service, choosing data sets, testing one, then naming the connector and
 * saving it as a draft. Further texts serve changing the data sets of an existing connector and
 * giving it a shared login. The wording keeps their effects apart: a new connector waits as a
 * draft until an administrator activates it, while an update replaces the choice at once for all
 * members. The failures group turns codes from several of these steps into a sentence, often with
 * the next thing to try.
 */
import type { connectorSetup as source } from '../en/connector-setup.ts';
import type { Translation } from '../message.ts';

/**
 * The keys in tools and toolsText must stay the same, because a label and its explanation are
 * paired by key. Counts stand after a colon in chosen, skipped, tested and updateText, so the
 * wording is right for 1 as well as 5 and needs no plural forms; 3 chosen out of 40 reads
 * 'Gekozen: 3 van 40'. The maximum in tooMany arrives through {most}, but the 128 in
 * too_many_tools is written into the sentence and must change together with the limit it quotes.
 * Both basic_requires_https and serviceText make promises about how a login is handled, so they
 * depend on that behaviour.
 */
export const connectorSetup: Translation<typeof source> = {
  title: 'Connectoren op de computers van leden',
  text: 'Voor diensten die alleen via het netwerk van je organisatie bereikbaar zijn. Alleen beheerders zien dit.',
  add: 'OData-dienst instellen',
  serviceText:
    'Deze computer leest wat de dienst aanbiedt. De inloggegevens worden alleen daarvoor en voor één test gebruikt, en niet bewaard.',
  address: 'Adres van de dienst',
  loginKind: 'Manier van inloggen',
  kinds: {
    windows: 'Windows-account',
    basic: 'Gebruikersnaam en wachtwoord',
    bearer: 'Bearer-token',
    api_key: 'API-sleutel',
    none: 'Zonder inloggen',
  },
  header: 'Header met de sleutel',
  headerFault: 'Gebruik ‘api-key’ of een naam die met ‘x-’ begint.',
  read: 'Dienst uitlezen',
  dataSets: 'Gegevenssets',
  dataText: 'Kies de gegevenssets die agents mogen lezen. Ze kunnen er niets in wijzigen.',
  noDataSets: 'Deze dienst heeft geen gegevensset die agents kunnen lezen.',
  chooseAll: 'Alles kiezen',
  chooseNone: 'Niets kiezen',
  noneFound: 'Geen gegevensset heet zo.',
  more: 'Er zijn er meer. Zoek om ze te vinden.',
  chosen: 'Gekozen: {chosen} van {offered}',
  tooMany: 'Kies er hoogstens {most}.',
  skipped: 'Functies en gegevenssets die niet kunnen worden aangeboden: {count}',
  testWith: 'Testen met',
  test: 'Testen en verder',
  tested: 'De test is gelukt. Records gelezen uit {name}: {rows}',
  name: 'Naam van de connector',
  nameTaken: 'Een andere connector heeft deze naam.',
  description: 'Beschrijving',
  descriptionNote: 'Optioneel. Vertelt leden en agents waar de connector voor is.',
  tools: {
    query: 'Opvragen en exporteren',
    per_data_set: 'Eén per gegevensset',
  },
  toolsText: {
    query:
      'Agents kunnen alle gekozen gegevenssets tellen, opvragen en exporteren. Je kunt de keuze later wijzigen.',
    per_data_set:
      'Elke gegevensset kan apart worden toegestaan. Er zijn geen exports en de keuze is hier niet te wijzigen.',
  },
  propose: 'Opslaan als concept',
  proposed:
    '{name} is als concept opgeslagen. Leden kunnen de connector gebruiken zodra een beheerder hem in de webapplicatie van Ostrel activeert.',
  leaveTitle: 'Stoppen met instellen?',
  leaveText: 'Wat je hebt ingevuld en gekozen, wordt niet bewaard.',
  leave: 'Stoppen',
  updateTitle: 'Gegevenssets van {name}',
  updateText: 'Je keuze vervangt de huidige meteen, voor alle leden. Gekozen gegevenssets: {count}',
  update: 'Bijwerken',
  updated: '{name} is voor alle leden bijgewerkt.',
  sharedLogin: 'Gedeelde inloggegevens',
  sharedTitle: 'Gedeelde inloggegevens voor {name}',
  sharedText:
    'De computer van elk lid gebruikt dan deze inloggegevens; die van de leden zelf worden verwijderd. Opslaan gebeurt alleen als de test lukt.',
  testAndSave: 'Testen en opslaan',
  sharedSaved: 'Alle leden gebruiken nu de gedeelde inloggegevens voor {name}.',
  failures: {
    address_invalid:
      'Voer het volledige adres in, met https:// of http://, zonder inloggegevens, ‘?’ of ‘#’.',
    address_not_allowed:
      'Dit adres is niet toegestaan. Connectoren bereiken deze computer zelf niet en gebruiken http:// alleen in een privénetwerk.',
    address_not_found:
      'Geen server heeft deze naam. Controleer het adres en je verbinding met het netwerk van de organisatie.',
    certificate_untrusted:
      'Deze computer vertrouwt het certificaat van de dienst niet. Vraag het aan de beheerder van de dienst.',
    definition_refused: 'Hier is geen connector van te maken. Controleer de naam en de gekozen gegevenssets.',
    basic_requires_https:
      'Gebruikersnaam en wachtwoord gaan alleen naar een adres met https://. Er is niets verstuurd.',
    too_many_tools:
      'Eén tool per gegevensset kan bij hoogstens 128 gegevenssets. Kies er minder, of de andere soort tools.',
    login_rejected: 'De dienst accepteerde deze inloggegevens niet.',
    not_odata: 'Op dit adres staat geen OData-dienst.',
    not_permitted: 'Alleen een beheerder van deze organisatie kan dit doen.',
    proposal_failed: 'De dienst van Ostrel kon dit niet doen. Probeer het opnieuw.',
    setup_expired: 'De tijd voor het instellen is verstreken. Lees de dienst opnieuw uit.',
    test_failed: 'De dienst gaf bij de test geen records. Test met een andere gegevensset.',
    test_required: 'Test eerst een gegevensset.',
    too_large: 'De dienst beschrijft meer dan Ostrel kan lezen. Gebruik een dienst met minder gegevenssets.',
    unexpected_status: 'De dienst gaf een onverwacht antwoord, zoals een omleiding. Controleer het adres.',
    unreachable: 'De dienst antwoordt niet. Controleer je verbinding met het netwerk van de organisatie.',
    update_conflict: 'Iemand heeft de connector intussen gewijzigd. Probeer het opnieuw.',
    update_unsupported: 'De gegevenssets van deze connector zijn hier niet te wijzigen.',
    shared_login_conflict: 'De connector is intussen gewijzigd. Sluit dit en open het opnieuw.',
    shared_login_load_failed: 'De connector kon niet worden geladen. Probeer het opnieuw.',
    shared_login_save_failed:
      'De test is gelukt, maar de inloggegevens zijn niet opgeslagen. Probeer het opnieuw.',
    shared_login_unsupported: 'Deze connector kan geen gedeelde inloggegevens hebben.',
  },
};
