/*
 * Picks the window frame for the host: inset on darwin, and elsewhere an overlay with caption
 * buttons in light or dark colours.
 */
import type { CaptionOverlay, HostSystem } from '../../platform/ports.ts';
import type { WindowChromeAppearance } from '../contracts/ipc/desktop-requests.ts';

/** The window's own buttons, drawn over the page. */
export function windowsCaptionOverlay(appearance: WindowChromeAppearance): CaptionOverlay {
  return appearance === 'dark'
    ? { colour: '#00000000', symbolColour: '#d5d4cf', height: 38 }
    : { colour: '#ffffff00', symbolColour: '#6b6b68', height: 38 };
}

/**
 * Elsewhere the buttons begin with the light colours, whatever appearance is chosen later.
 */
export function createPrimaryWindowChrome(system: HostSystem) {
  return system === 'darwin'
    ? ({ chrome: 'inset' } as const)
    : ({ chrome: 'overlay', captionOverlay: windowsCaptionOverlay('light') } as const);
}
