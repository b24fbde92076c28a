// Opens a window and waits to be killed.
import { openTestView } from './window.ts';

const here = openTestView({ '/index.html': 'Hello' }, process.env['DISPLAY'] ?? null);
const { window } = here.open();
await window.page.load('ostrel-app://renderer/index.html');
console.log('open');
setInterval(() => {}, 60_000);
