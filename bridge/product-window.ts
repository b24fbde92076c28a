import { z } from 'zod';
import { createDesktopApi } from './desktop-api.ts';
import { readInitialLocalePreference } from './ipc.ts';

// The page's policy refuses evaluated code, which schemas would otherwise try to make of themselves.
z.config({ jitless: true });

bridge.publish('ostrelDesktop', createDesktopApi(bridge, readInitialLocalePreference(bridge.arguments)));
