/** The stand-in's model file holds no weights: it names the system's English model of pocketsphinx. */
export const STAND_IN_MODEL_FORMAT = 'ostrel-whisper-stand-in';

const FOLDER = '/usr/share/pocketsphinx/model/en-us';
/** Padded, so that its download has several chunks and can be cut and resumed. */
const MODEL_BYTES = 2 * 1024 * 1024;

export interface StandInModel {
  readonly format: typeof STAND_IN_MODEL_FORMAT;
  readonly language: string;
  readonly acousticModel: string;
  readonly languageModel: string;
  readonly dictionary: string;
}

export const STAND_IN_MODEL = JSON.stringify({
  format: STAND_IN_MODEL_FORMAT,
  language: 'en',
  acousticModel: `${FOLDER}/en-us`,
  languageModel: `${FOLDER}/en-us.lm.bin`,
  dictionary: `${FOLDER}/cmudict-en-us.dict`,
} satisfies StandInModel).padEnd(MODEL_BYTES);
