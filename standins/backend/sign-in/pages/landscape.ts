/*
 * Builds the landscape panel and the round mark as SVG text, once, when the module loads. A layer
 * becomes a gradient and a shape that points to it by id, and the picture is painted from back to
 * front: sky, sun, BEHIND, the light on the water, BEFORE, then birds and grass. Both results are
 * wrapped in Html and so reach a page unescaped, which is why they are put together from fixed
 * values alone.
 */
import { MARK_HILL, MARK_SUN } from '../../../../main/contracts/desktop/product-mark.ts';
import { Html } from './html.ts';

/**
 * Also the last stop of the sky gradient, so the sky and the fading of the layers change together.
 * Keep it as # and six hex digits, because faded cuts it up by position.
 */
const LOWEST_SKY = '#fbd9a6';

/** `share` of a colour over the sky at the horizon: far shapes lose themselves in the light. */
function faded(colour: string, share: number): string {
  // Mixes red, green and blue separately. For '#a9bfc0' and 0.6, red is 169 * 0.6 + 251 * 0.4 =
  // 201.8, which rounds to 202 or 'ca', and the whole result is '#cac9b6'. Without the padding, a
  // channel below 16 would give one digit and a broken colour.
  const parts = [1, 3, 5].map((at) => {
    const [own, sky] = [colour, LOWEST_SKY].map((text) => Number.parseInt(text.slice(at, at + 2), 16));
    return Math.round((own ?? 0) * share + (sky ?? 0) * (1 - share))
      .toString(16)
      .padStart(2, '0');
  });
  return `#${parts.join('')}`;
}

interface Layer {
  /**
   * Becomes an id in the finished page, so it must differ from the other layers and from 'sky',
   * 'glow' and 'disc'.
   */
  readonly name: string;
  readonly colour: string;
  readonly path: string;
  /**
   * The heights in the drawing between which the colour fades, and the share of it left at the
   * lower one.
   */
  readonly fade: readonly [from: number, to: number, share: number];
}

const FAR = [440, 720, 0.6] as const;
const NEAR = [700, 1000, 0.84] as const;

const BEHIND: readonly Layer[] = [
  {
    name: 'range',
    colour: '#a9bfc0',
    path: 'M0 552C90 530 168 478 268 488S436 552 560 524S722 446 850 456S1012 534 1140 520S1326 460 1440 474S1560 508 1600 498V900H0Z',
    fade: FAR,
  },
  { name: 'water', colour: '#bcd0cd', path: 'M0 600H1600V900H0Z', fade: FAR },
];
/**
 * Order matters: 'shade' lies on top of 'dune' and would vanish if it were drawn first.
 */
const BEFORE: readonly Layer[] = [
  {
    name: 'hills',
    colour: '#7fa3a3',
    path: 'M0 628C180 560 372 546 556 592S898 676 1086 632S1420 552 1600 590V900H0Z',
    fade: FAR,
  },
  {
    name: 'dune',
    colour: '#e6c793',
    path: 'M0 748C236 724 420 664 628 622C690 608 736 608 782 632C936 712 1242 766 1600 710V900H0Z',
    fade: FAR,
  },
  {
    name: 'shade',
    colour: '#c79f66',
    path: 'M628 622C690 608 736 608 782 632C936 712 1242 766 1600 710V900H1010C900 804 742 742 690 680C670 655 650 634 628 622Z',
    fade: FAR,
  },
  {
    name: 'near',
    colour: '#8a7a4e',
    path: 'M0 806C300 760 560 786 822 824S1302 862 1600 806V900H0Z',
    fade: NEAR,
  },
];

function gradient({ name, colour, fade }: Layer): string {
  const [from, to, share] = fade;
  return `<linearGradient id="${name}" gradientUnits="userSpaceOnUse" x1="0" y1="${from}" x2="0" y2="${to}">
    <stop stop-color="${colour}"/><stop offset="1" stop-color="${faded(colour, share)}"/></linearGradient>`;
}

const shape = ({ name, path }: Layer) => `<path fill="url(#${name})" d="${path}"/>`;

const light = [0, 1, 2, 3, 4, 5, 6].map((row) => {
  // Strokes get shorter towards the viewer: row 0 is 124 wide and starts at x 998, row 6 is 40
  // wide and starts at 1040. The shift by row % 3 keeps them from lining up.
  const half = 62 - row * 7;
  return `<path d="M${1060 - half + (row % 3) * 9} ${612 + row * 7}h${half * 2}"/>`;
});
const bird = (x: number, y: number, size: number) =>
  `<path d="M${x} ${y}q${size / 2} -${size * 0.45} ${size} 0q${size / 2} -${size * 0.45} ${size} 0"/>`;
const tuft = (x: number, y: number) =>
  `<path d="M${x} ${y}q-2 -14 -14 -24M${x} ${y}q0 -16 1 -32M${x} ${y}q3 -14 15 -22"/>`;

/** The dunes at first light. The frame shows the part around the sun. */
export const LANDSCAPE =
  new Html(`<svg viewBox="780 0 560 900" preserveAspectRatio="xMidYMax slice" aria-hidden="true">
<defs>
  <linearGradient id="sky" x1="0" y1="0" x2="0" y2="1"><stop stop-color="#dfe8e6"/><stop offset=".42" stop-color="#f6e7cf"/><stop offset=".68" stop-color="${LOWEST_SKY}"/></linearGradient>
  <radialGradient id="glow"><stop stop-color="#f3a93c" stop-opacity=".6"/><stop offset=".33" stop-color="#f3a93c" stop-opacity=".26"/><stop offset="1" stop-color="#f3a93c" stop-opacity="0"/></radialGradient>
  ${[...BEHIND, ...BEFORE].map(gradient).join('')}
</defs>
<path fill="url(#sky)" d="M0 0H1600V900H0Z"/>
<circle cx="1060" cy="512" r="324" fill="url(#glow)"/><circle cx="1060" cy="512" r="54" fill="#f3a93c"/>
${BEHIND.map(shape).join('')}
<g fill="none" stroke="#fdeccb" stroke-width="2" stroke-linecap="round">${light.join('')}</g>
${BEFORE.map(shape).join('')}
<g fill="none" stroke="#3e6a70" stroke-width="2.4" stroke-linecap="round">${bird(1196, 318, 17)}${bird(1241, 300, 12)}${bird(1279, 322, 10)}</g>
<g fill="none" stroke="#5f5433" stroke-width="2.4" stroke-linecap="round">${tuft(1192, 852)}${tuft(1248, 856)}${tuft(1311, 850)}${tuft(826, 832)}</g>
</svg>`);

export const MARK =
  new Html(`<svg class="mark" viewBox="0 0 24 24" aria-hidden="true"><defs><clipPath id="disc"><circle cx="12" cy="12" r="11"/></clipPath></defs>
<g clip-path="url(#disc)"><path fill="#eea23a" d="${MARK_SUN}"/><path fill="#084f5b" d="${MARK_HILL}"/></g></svg>`);
