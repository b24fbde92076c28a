/*
 * Shows the library view fixed to the type of task templates.
 */
import { LibraryView } from './library.tsx';

export default function TaskTemplates() {
  return <LibraryView type="task_template" />;
}
