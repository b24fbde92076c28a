const HEADING = 'Answers to your questions:';
/** A question, with its answers below it in quotation marks. */
const ANSWERED = /([^]+?)((?:\n"(?:[^"\\\n]|\\.)*")+)(?:\n\n|$)/y;

export interface AnsweredQuestion {
  readonly question: string;
  readonly answers: readonly string[];
}

/** The prompt by which an agent gets its answers when it no longer waits for them, as after a restart. */
export function questionAnswersText(answered: readonly AnsweredQuestion[]): string {
  const blocks = answered.map(({ question, answers }) =>
    [question, ...answers.map((answer) => JSON.stringify(answer))].join('\n'),
  );
  return [HEADING, ...blocks].join('\n\n');
}

/** Null for every other prompt. */
export function readQuestionAnswers(text: string): readonly AnsweredQuestion[] | null {
  if (!text.startsWith(`${HEADING}\n\n`)) return null;
  const answered: AnsweredQuestion[] = [];
  ANSWERED.lastIndex = HEADING.length + 2;
  while (ANSWERED.lastIndex < text.length) {
    const [, question = '', lines = ''] = ANSWERED.exec(text) ?? [];
    if (question === '') return null;
    const answers = lines
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line) as string);
    answered.push({ question, answers });
  }
  return answered;
}
