import { createRoot } from 'react-dom/client';
import type { DesktopApi } from '../bridge/desktop-api.ts';
import './theme/base.css';
const api = (globalThis as unknown as { ostrelDesktop: DesktopApi }).ostrelDesktop;
const root = document.getElementById('root');
void api.getBootstrap().then((answer) => {
  if (root) createRoot(root).render(<pre>{JSON.stringify(answer, null, 2)}</pre>);
  api.rendererMounted();
});
