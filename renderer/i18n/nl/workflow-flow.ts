/*
 * Dutch labels for a workflow's start, end and moves between phases; `{node}` and `{state}` are
 * slots and stay untranslated.
 */
import type { workflowFlow as source } from '../en/workflow-flow.ts';
import type { Translation } from '../message.ts';

export const workflowFlow: Translation<typeof source> = {
  untitledTask: 'Taak zonder titel',
  nodeInState: '{node} in {state}',
  start: 'Begin',
  stateStart: 'Begin van de fase',
  end: 'Einde',
  move: 'Naar een andere fase',
  moveTo: 'Naar {state}',
};
