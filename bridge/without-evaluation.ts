import { z } from 'zod';

// The page's policy refuses evaluated code, which schemas would otherwise try to make of themselves. Each one decides
// when it is made, so this comes before everything else that a bridge imports.
z.config({ jitless: true });
