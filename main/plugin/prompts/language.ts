/**
 * Guesses a message's language from short lists of common words. The lists are turned into one
 * lookup table when the module loads, and words found in more than one list lose their vote. A
 * message is stripped of code and of runs that are not prose, its remaining words vote, and the
 * leader must have at least twice the votes of the runner-up.
 */
const MARKERS = {
  English:
    'the and is are was were be been of to for with that this it you your we they can could would should please what how why which who my have has from at by an or if there will about',
  Spanish:
    'el los las del y por para con está están qué cómo cuál cuándo dónde también pero muy sin hay haz dime puedes quiero necesito hola gracias mis tus sus nada algo ahora después luego hacer crea esto eso estos estas ese esa ellos nosotros usted ustedes cada',
  Portuguese:
    'você vocês não uma com dos das pelo pela também já muito isso isto são é ao à nós olá obrigado obrigada eu ela seu sua onde quando porque mas está por para estas nada algo cada',
  French:
    'le les des du et est sont une avec pour dans sur pas ne je vous nous elle ce cette ces qui au aux mais très bonjour merci oui être fait peux comment pourquoi quel quelle',
  Italian:
    'gli di della dei delle nel nella alla che è sono questo questa perché cosa ciao grazie anche molto puoi vorrei sei hai con del crea',
  Catalan:
    'el del els les amb és això aquest aquesta però també molt hi ho seva meu teu nosaltres vosaltres fer gràcies bon quan què perquè pots vull com',
  German:
    'der die das den dem und ist sind ein eine einen nicht mit für auf ich wir sie zu von im auch wie aber oder dass bitte danke hallo kannst können möchte',
};

/** Null for a word that several languages share. */
const LANGUAGE_OF = new Map<string, string | null>();
for (const [language, words] of Object.entries(MARKERS)) {
  // A word seen before becomes null and stays so. Thus "con" is Spanish until the Italian list
  // repeats it, and a word repeated within one list would lose its vote too.
  for (const word of words.split(' ')) LANGUAGE_OF.set(word, LANGUAGE_OF.has(word) ? null : language);
}

/**
 * A fence that is never closed counts as code up to the end of the text.
 */
const CODE = /```[^]*?(?:```|$)|`[^`\n]*`/g;
/** Links, paths, addresses, file names and numbers. */
const NOT_PROSE = /[/\\@]|\w\.\w/;

/** The language of a message, when its common words leave little doubt. */
export function messageLanguage(text: string): string | undefined {
  // Composed characters are needed to match the accented markers. Whole runs are dropped before
  // splitting, or "notes/the.txt" would give a vote for "the".
  const words = text
    .normalize('NFC')
    .toLowerCase()
    .replaceAll(CODE, ' ')
    .split(/\s+/)
    .filter((run) => !NOT_PROSE.test(run))
    .flatMap((run) => run.match(/\p{L}+/gu) ?? []);
  // Unknown and shared words both turn into an empty list and cast no vote.
  const votes = words.flatMap((word) => LANGUAGE_OF.get(word) ?? []);
  const [first, second] = [...Map.groupBy(votes, (language) => language).values()].toSorted(
    (left, right) => right.length - left.length,
  );
  // With no runner-up, two votes are needed: "the file is broken" has "the" and "is" and gives
  // English, while a single marker gives undefined. Against a runner-up with 2 votes, the leader
  // needs 4.
  return first && first.length >= 2 * (second?.length ?? 1) ? first[0] : undefined;
}
