/**
 * Holds the English labels for the tasks and stages of a workflow drawing.
 */
export const workflowFlow = {
  untitledTask: 'Untitled task',
  nodeInState: '{node} in {state}',
  start: 'Start',
  stateStart: 'Start of the stage',
  end: 'End',
  move: 'Move to another stage',
  moveTo: 'Move to {state}',
} as const;
