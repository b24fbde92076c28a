// Each palette has a place: flat shapes in a frame of 1600 by 900, with the horizon at y 600.

import type { Palette } from '../../main/contracts/desktop/palettes.ts';

/** Outlines that several places share. */
export const SHAPES = {
  peaks:
    'M0 566L96 512L150 534L262 436L318 482L366 458L470 552L612 486L690 520L826 404L900 474L962 446L1104 548L1236 480L1330 524L1452 448L1520 494L1600 462V900H0Z',
  range:
    'M0 552C90 530 168 478 268 488S436 552 560 524S722 446 850 456S1012 534 1140 520S1326 460 1440 474S1560 508 1600 498V900H0Z',
  hills: 'M0 628C180 560 372 546 556 592S898 676 1086 632S1420 552 1600 590V900H0Z',
  slope: 'M0 588C230 594 424 664 690 712S1240 776 1600 742V900H0Z',
  rise: 'M0 792C262 800 520 768 802 706S1300 574 1600 552V900H0Z',
  near: 'M0 806C300 760 560 786 822 824S1302 862 1600 806V900H0Z',
  dune: 'M0 748C236 724 420 664 628 622C690 608 736 608 782 632C936 712 1242 766 1600 710V900H0Z',
  duneShade:
    'M628 622C690 608 736 608 782 632C936 712 1242 766 1600 710V900H1010C900 804 742 742 690 680C670 655 650 634 628 622Z',
  mesa: 'M0 598H120C140 598 147 588 152 572L176 500C180 488 186 484 200 484H428C442 484 447 488 450 499L459 530H546C558 530 563 534 566 545L576 578C581 593 590 598 606 598H1222C1238 598 1245 590 1250 574L1268 512C1272 500 1278 496 1290 496H1440C1454 496 1459 500 1463 512L1482 574C1487 590 1494 598 1510 598H1600V900H0Z',
  isles:
    'M150 602C214 566 330 556 424 602ZM604 602C690 536 872 530 986 602ZM1150 602C1210 574 1316 566 1392 602Z',
  water: 'M0 600H1600V900H0Z',
} as const;

/**
 * The names also steer the drawing. `water` gets the glitter, `slope` and `near` fade between y
 * 700 and 1000 instead of 440 and 720, and `rise`, `slope` and `near` keep more of their own
 * colour in a light palette. A new outline gets the far treatment until the landscape component
 * names it. Names serve as keys and gradient ids as well, so a place can use each shape only once.
 */
export type Shape = keyof typeof SHAPES;

/**
 * Layer colours and the last sky colour must be six-digit hex, because the fade into the air reads
 * them two digits at a time. The far `range` of `ostrel`, for instance, keeps 60 percent of
 * #a9bfc0 and takes 40 percent of #fbd9a6, which gives #cac9b6 at its foot. The three sky colours
 * must differ from one another, since they are used as React keys.
 */
export interface Landscape {
  /** From the top to the horizon. */
  readonly sky: readonly [string, string, string];
  /**
   * x and y are the centre. The glow reaches six radii and is painted, like the disc, before the
   * layers, so hills can cover both. The disc is left out when its lower edge is not below the top
   * of the crop: the moon of `dark` ends at 250 + 40 = 290, exactly where `strip` begins, so it
   * does not show there. On water, x also centres the glitter.
   */
  readonly disc: { readonly x: number; readonly y: number; readonly radius: number; readonly colour: string };
  /** From back to front. */
  readonly layers: readonly (readonly [shape: Shape, colour: string])[];
}

/**
 * `satisfies` demands a place for every palette and rejects unknown shape names, while `as const`
 * keeps the exact values. The order of layers matters because the outlines run down to the bottom
 * of the frame or overlap: `water` hides the feet of `peaks` and `range` below the horizon, and
 * `duneShade` must follow `dune`, whose outline contains it and would otherwise cover it.
 */
export const LANDSCAPES = {
  // Dunes at first light
  ostrel: {
    sky: ['#dfe8e6', '#f6e7cf', '#fbd9a6'],
    disc: { x: 1060, y: 512, radius: 54, colour: '#f3a93c' },
    layers: [
      ['range', '#a9bfc0'],
      ['water', '#bcd0cd'],
      ['hills', '#7fa3a3'],
      ['dune', '#e6c793'],
      ['duneShade', '#c79f66'],
      ['near', '#8a7a4e'],
    ],
  },
  // Fjord under the moon
  dark: {
    sky: ['#0b1317', '#14262e', '#27454e'],
    disc: { x: 1080, y: 250, radius: 40, colour: '#f2e6c8' },
    layers: [
      ['peaks', '#1f3a43'],
      ['range', '#182e36'],
      ['water', '#1b353d'],
      ['slope', '#10222a'],
      ['near', '#0a161b'],
    ],
  },
  // Snowfield, pale sun
  light: {
    sky: ['#eef1f4', '#f7f8f9', '#fdf6ea'],
    disc: { x: 1060, y: 420, radius: 44, colour: '#fbe3ae' },
    layers: [
      ['peaks', '#cfd8e0'],
      ['range', '#dfe5ea'],
      ['hills', '#eef1f4'],
      ['slope', '#f8f9fa'],
      ['near', '#dde4ea'],
    ],
  },
  // Islands at noon
  blue: {
    sky: ['#cfe3f8', '#e4f0fb', '#f8f4e6'],
    disc: { x: 1060, y: 300, radius: 42, colour: '#fff3c9' },
    layers: [
      ['range', '#a9c7e6'],
      ['water', '#7facd9'],
      ['isles', '#3f74ab'],
      ['near', '#234f86'],
    ],
  },
  // Spruce hills after rain
  green: {
    sky: ['#dcebdc', '#edf4e4', '#fbf3d4'],
    disc: { x: 1060, y: 440, radius: 46, colour: '#f8dc8a' },
    layers: [
      ['range', '#b3cdb4'],
      ['hills', '#86ae8a'],
      ['rise', '#4f8260'],
      ['slope', '#2f6146'],
      ['near', '#1d4632'],
    ],
  },
  // Lavender hills at dusk
  lavender: {
    sky: ['#ddd3f2', '#efdff0', '#fbe3d6'],
    disc: { x: 1060, y: 520, radius: 54, colour: '#f7b9a0' },
    layers: [
      ['range', '#b9abdc'],
      ['hills', '#9484c6'],
      ['rise', '#7a66b3'],
      ['slope', '#5f4a9c'],
    ],
  },
  // Desert, late afternoon
  sand: {
    sky: ['#f3e2c3', '#f9ebd0', '#fdf3dd'],
    disc: { x: 1060, y: 380, radius: 50, colour: '#fffaf0' },
    layers: [
      ['range', '#e2c499'],
      ['hills', '#d6ab75'],
      ['dune', '#c8935a'],
      ['duneShade', '#a06f3e'],
      ['near', '#7a5230'],
    ],
  },
  // Orchard hills in bloom
  rose: {
    sky: ['#f8dbe2', '#fcebe8', '#fff3e2'],
    disc: { x: 1060, y: 500, radius: 50, colour: '#f59a93' },
    layers: [
      ['range', '#e9b6c3'],
      ['hills', '#d98fa5'],
      ['rise', '#bb6483'],
      ['slope', '#8f3f62'],
      ['near', '#672945'],
    ],
  },
  // Lagoon, low tide
  'sea-glass': {
    sky: ['#cfeae6', '#e5f5f0', '#fbf6e0'],
    disc: { x: 1060, y: 470, radius: 46, colour: '#fce8a8' },
    layers: [
      ['range', '#a5d2cb'],
      ['water', '#7fc0b8'],
      ['isles', '#3f8f88'],
      ['near', '#1d625c'],
    ],
  },
  // Mesas at sunset
  peach: {
    sky: ['#fbd5c0', '#fde3cc', '#fff0d6'],
    disc: { x: 900, y: 520, radius: 70, colour: '#f28a55' },
    layers: [
      ['mesa', '#e5a184'],
      ['hills', '#cf7753'],
      ['slope', '#a9512f'],
      ['near', '#743320'],
    ],
  },
  // Lake in mist
  silver: {
    sky: ['#dde4e8', '#e9edef', '#f4f4f1'],
    disc: { x: 1060, y: 360, radius: 42, colour: '#fbfbf8' },
    layers: [
      ['peaks', '#c3cdd3'],
      ['range', '#aebbc3'],
      ['water', '#c8d2d7'],
      ['slope', '#7b8d99'],
      ['near', '#4f626f'],
    ],
  },
} as const satisfies Readonly<Record<Palette, Landscape>>;
