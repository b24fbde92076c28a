import { z } from 'zod';
import './theme/base.css';

// The page's policy refuses evaluated code, which schemas would otherwise try to make of themselves. Each one decides
// when it is made, so all modules that make any are read after this.
z.config({ jitless: true });
const { start } = await import('./app/start.tsx');
await start();
