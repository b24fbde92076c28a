/*
 * Shows the library view fixed to the type of workflow templates.
 */
import { LibraryView } from './library.tsx';

export default function WorkflowTemplates() {
  return <LibraryView type="workflow_template" />;
}
