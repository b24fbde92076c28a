export const MODELS = [
  { id: 'practice', hidden: false },
  { id: 'gpt-5.9-practice', hidden: false },
  { id: 'gpt-5.10-practice', hidden: false },
  { id: 'gpt-6-practice', hidden: true },
];

/** As "debug models" prints it: in the code mode that the runtime must switch off. */
export const PRINTED_MODELS = {
  models: MODELS.map(({ id }) => ({
    slug: id,
    tool_mode: 'code_mode',
    model_messages: {
      instructions_template:
        'Be brief.\n- Batch calls with functions.exec.\n- Wait with functions.wait.\nBe kind.',
    },
  })),
};
