/*
 * Provides the Dutch texts for skills: importing one from a folder or ZIP file, finding them on
 * this computer, editing and publishing their files, and picking one to use. Editing has two
 * stages, since a change stays unpublished until the user publishes it, and agents use it from
 * their next message. The refusals explain why a skill was not accepted, going from size and ZIP
 * layout through the SKILL.md header to single files named by {path}. They mostly state the rule
 * or the remedy, so the user can repair the skill without other help.
 */
import type { skills as source } from '../en/skills.ts';
import type { Translation } from '../message.ts';

/**
 * Limits are written into the sentences, such as 500 files and folders, 25 MB, 64 characters for a
 * name and 64 kB for the header, so they must change together with the checks they quote. The
 * point in '1.024 tekens' is the Dutch thousands separator, meaning 1024. Use secret when the path
 * is known and secretName when it is not; imported and importedUnseen differ in the same way by
 * title. The nameClash text is for names that differ only in case, such as 'Lijst.md' and
 * 'lijst.md', which some file systems treat as one file. After overtaken, publishing replaces the
 * newer version.
 */
export const skills: Translation<typeof source> = {
  new: 'Nieuwe vaardigheid',
  import: 'Map of ZIP-bestand importeren…',
  imported: '‘{title}’ staat in je Bibliotheek',
  importedUnseen: 'De vaardigheid staat in je Bibliotheek',
  importFailed: 'De vaardigheid is niet geïmporteerd',
  importing: 'Vaardigheid wordt geïmporteerd…',
  chooseAgain: 'Opnieuw kiezen',
  deleteText:
    'Agents kunnen deze vaardigheid niet meer gebruiken, ook niet bij mensen met wie je die hebt gedeeld.',
  form: {
    name: 'Naam',
    nameNote: 'Kleine letters, cijfers en koppeltekens, zoals prijs-lijst',
    nameTaken: 'Je hebt al een vaardigheid met deze naam. Een andere naam is makkelijker te onderscheiden.',
    description: 'Wanneer moet een agent deze vaardigheid gebruiken?',
    instructions: 'Instructies',
  },
  find: {
    open: 'Vaardigheden op deze computer zoeken…',
    title: 'Vaardigheden op deze computer',
    none: 'Geen vaardigheden gevonden',
    noneText: 'Een vaardigheid is een map met een bestand met de naam SKILL.md.',
    failed: 'Het zoeken is niet gelukt',
    truncated: 'Niet alles is doorzocht. Kies een kleinere map om de rest te zien.',
    choose: 'Een map doorzoeken…',
    add: 'Toevoegen',
    added: 'Toegevoegd',
  },
  editor: {
    files: 'Bestanden',
    loadFailed: 'De bestanden van de vaardigheid konden niet worden geladen',
    notText: 'Dit bestand is te groot om te tonen of is geen tekst.',
    readOnly: 'Je kunt deze vaardigheid lezen. Maak een eigen kopie om iets te wijzigen.',
    publish: 'Dit bestand publiceren',
    published: 'Gepubliceerd. Agents gebruiken dit vanaf hun volgende bericht.',
    unpublished: 'Nog niet gepubliceerd',
    discard: 'Wijzigingen weggooien',
    discardTitle: 'Je wijzigingen in {path} weggooien?',
    discardText: 'Het bestand krijgt zijn gepubliceerde tekst terug.',
    overtaken:
      'Dit bestand is elders gewijzigd terwijl je schreef. De nieuwere versie staat hieronder; publiceren vervangt die door jouw tekst.',
    newer: 'Nieuwere versie',
    findings: 'Op te lossen vóór het publiceren',
  },
  picker: {
    button: 'Een vaardigheid gebruiken',
    none: 'Je hebt nog geen vaardigheden. Voeg ze toe in de Bibliotheek.',
    unavailable: 'Je vaardigheden zijn op dit moment niet beschikbaar.',
  },
  refusals: {
    tooLarge: 'Deze vaardigheid is te groot. Het maximum is 500 bestanden en mappen, en in totaal 25 MB.',
    zipLayout:
      'Het ZIP-bestand moet precies één map met dezelfde naam bevatten, met daarin de bestanden van de vaardigheid.',
    zipUnreadable:
      'Dit ZIP-bestand is beschadigd of zo ingepakt dat het niet te importeren is. Pak het uit en kies de map.',
    zipName:
      'Noem het ZIP-bestand naar de vaardigheid: kleine letters, cijfers en enkele koppeltekens, hoogstens 64 tekens, eindigend op .zip.',
    linkedFolder: 'Deze map of dit ZIP-bestand staat achter een koppeling. Kies het op de echte plek.',
    readFailed:
      'De bestanden van de vaardigheid zijn onvolledig of tijdens het lezen gewijzigd. Probeer het opnieuw.',
    invalid: 'Dit is geen geldige vaardigheid.',
    selection: 'Kies één .zip-bestand of één map van een vaardigheid.',
    searchAgain: 'Zoek opnieuw naar vaardigheden voordat je deze toevoegt.',
    noSkillFile: 'De vaardigheid heeft op het hoogste niveau een bestand met de naam SKILL.md nodig.',
    textEncoding: 'Sla SKILL.md op als UTF-8-tekst zonder byte order mark en met gewone regeleinden.',
    headerInvalid:
      'SKILL.md moet beginnen met een geldige YAML-kop tussen twee regels ‘---’, van hoogstens 64 kB en zonder aliassen.',
    folderName:
      'Geef de map van de vaardigheid een naam van kleine letters, cijfers en enkele koppeltekens, hoogstens 64 tekens.',
    instructionsMissing: 'SKILL.md bevat geen instructies. Schrijf ze onder de kop.',
    nameInvalid:
      '‘name’ in SKILL.md moet de naam van de map van de vaardigheid zijn: kleine letters, cijfers en enkele koppeltekens.',
    descriptionTooLong: 'Kort ‘description’ in SKILL.md in tot 1.024 tekens.',
    fieldEmpty: 'Een veld in de kop van SKILL.md is leeg. Vul het in.',
    unsupportedField:
      'De kop van SKILL.md mag alleen name, description, license, compatibility en metadata bevatten.',
    metadataInvalid: '‘metadata’ in SKILL.md mag hoogstens 64 paren van een naam en een tekst bevatten.',
    uploadFailed:
      'De geüploade vaardigheid kwam niet door de controle van de dienst van Ostrel. Probeer het opnieuw.',
    secretName:
      'Een bestand van deze vaardigheid lijkt een wachtwoord of sleutel te bevatten. Verwijder die en probeer het opnieuw.',
    secret: '‘{path}’ lijkt een wachtwoord of sleutel te bevatten. Verwijder die en probeer het opnieuw.',
    fileName: 'Hernoem ‘{path}’: de naam werkt niet op elke computer.',
    nameClash: 'Hernoem ‘{path}’: een ander bestand of een andere map heet op hoofdletters na hetzelfde.',
    linkedFile: '‘{path}’ is een koppeling of een speciaal bestand. Vervang het door een gewoon bestand.',
    archive: '‘{path}’ is een archief. Pak het uit of verwijder het.',
    program: '‘{path}’ is een programma. Een vaardigheid mag scripts bevatten, maar geen programma’s.',
    credentialFile: '‘{path}’ is een bestand voor wachtwoorden of sleutels. Verwijder het.',
    officeInvalid: 'Het Office-document ‘{path}’ is beschadigd. Vervang of verwijder het.',
    officeTooLarge: 'Het Office-document ‘{path}’ is te groot.',
    officeProgram: 'In het Office-document ‘{path}’ is een programma ingesloten. Verwijder het programma.',
    officeArchive: 'In het Office-document ‘{path}’ is een archief ingesloten. Verwijder het archief.',
  },
};
