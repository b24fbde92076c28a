/*
 * Draws the small scenery that sets one palette's picture apart, as SVG fragments in the same 1600
 * by 900 frame as the landscape. The landscape looks up its palette here and calls the function
 * after painting its layers, so these details lie on top of them. A palette without an entry
 * simply gets none. Repeated motifs are shared helpers, and the surrounding group gives trees
 * their fill.
 */
import type { ReactNode } from 'react';
import type { Palette } from '../../main/contracts/desktop/palettes.ts';

/** The small things that make a place one's own. */
export const DETAILS: Readonly<Partial<Record<Palette, () => ReactNode>>> = {
  ostrel: () => (
    <>
      <Birds x={1188} y={340} colour="#3c6a70" />
      <Lighthouse />
      {[40, 96, 170, 216, 700, 764, 1190, 1250, 1316, 1440].map((x, index) => (
        <Grass key={x} x={x} y={index % 2 === 0 ? 822 : 814} />
      ))}
    </>
  ),
  // `STARS` is declared further down, which works because it is read only when this function is
  // called, after the module has loaded.
  dark: () => (
    <g fill="#f2e6c8">
      {STARS.map(([x, y, radius]) => (
        <circle key={x} cx={x} cy={y} r={radius} opacity={0.75} />
      ))}
    </g>
  ),
  light: () => (
    <g fill="#5d6b7a">
      <Spruces
        at={[
          [1112, 730, 84],
          [1140, 732, 64],
          [1090, 732, 58],
        ]}
      />
      <Spruces
        at={[
          [350, 640, 62],
          [378, 644, 48],
          [404, 648, 56],
          [430, 652, 42],
        ]}
      />
    </g>
  ),
  blue: () => (
    <g transform="translate(1040 690)">
      <path d="M-6 8V-70L-44 2Z" fill="#ffffff" />
      <path d="M2 8V-84L40 2Z" fill="#f5f9fe" />
      <path d="M-46 10H46L34 26H-34Z" fill="#234f86" />
    </g>
  ),
  green: () => (
    <g fill="#2f6146">
      <Spruces
        at={[
          [960, 676, 52],
          [990, 668, 64],
          [1020, 662, 46],
          [1150, 622, 58],
          [1182, 616, 78],
          [1216, 610, 52],
          [1252, 606, 44],
          [1290, 600, 60],
        ]}
      />
    </g>
  ),
  // Rows fan out from one point at 760, 724. Their feet run from x -1200 to 2640 in steps of 160,
  // well past both edges, so the fan fills the whole width.
  lavender: () => (
    <g stroke="#8f78cf" strokeWidth={5} opacity={0.5}>
      {Array.from({ length: 25 }, (_, index) => (
        <path key={index} d={`M760 724L${-1200 + index * 160} 900`} />
      ))}
    </g>
  ),
  sand: () => <Birds x={868} y={280} colour="#8b6844" />,
  // The stem starts at the centre and the circle covers its upper part: radius 17 gives a stem of
  // 25.5, of which 8.5 shows.
  rose: () => (
    <g fill="#f3aebd">
      {BLOSSOMS.map(([x, y, radius]) => (
        <g key={x}>
          <path d={`M${x} ${y}v${radius * 1.5}`} stroke="#672945" strokeWidth={3} />
          <circle cx={x} cy={y} r={radius} />
        </g>
      ))}
    </g>
  ),
  'sea-glass': () => <Birds x={780} y={290} colour="#3f8f88" />,
  silver: () => (
    <g fill="#4f626f">
      <Spruces
        at={[
          [250, 612, 56],
          [276, 616, 44],
          [304, 620, 50],
          [432, 646, 60],
          [460, 652, 46],
        ]}
      />
    </g>
  ),
};

/**
 * Each entry is x, y and radius. The x also serves as the React key, so no two stars may share
 * one.
 */
const STARS: readonly (readonly [number, number, number])[] = [
  [110, 300, 2],
  [220, 130, 1.5],
  [330, 220, 1],
  [470, 90, 2],
  [560, 320, 1],
  [640, 180, 1.5],
  [720, 60, 1],
  [820, 250, 2],
  [900, 120, 1],
  [960, 340, 1.5],
  [1210, 90, 1.5],
  [1290, 310, 1],
  [1380, 170, 3],
  [1470, 260, 1.5],
  [1550, 110, 1],
];

/**
 * Also x, y and radius, with x as the key; y is the centre of the blossom, not the foot of its
 * stem.
 */
const BLOSSOMS: readonly (readonly [number, number, number])[] = [
  [120, 578, 17],
  [190, 586, 22],
  [268, 598, 18],
  [352, 616, 24],
  [440, 640, 19],
  [540, 668, 21],
  [1130, 634, 12],
  [1180, 622, 15],
  [1236, 610, 12],
  [1296, 598, 15],
  [1356, 588, 12],
];

/**
 * The position is a CSS transform because `var()` does not work in the SVG attribute. The
 * landscape sets both variables for some crops. Scaling applies before moving, so the anchor stays
 * put: at 0.72 a wing tip at 148 lands 106.56 to the right of x.
 */
function Birds({ x, y, colour }: { readonly x: number; readonly y: number; readonly colour: string }) {
  // A low strip has less sky for them.
  const transform = `translate(${x}px, var(--birds-y, ${y}px)) scale(var(--birds, 1))`;
  return (
    <g fill="none" stroke={colour} strokeWidth={4} strokeLinecap="round" style={{ transform }}>
      <path d="M0 10Q12 -6 24 8Q36 -6 48 10" />
      <path d="M66 -14Q74 -26 83 -16Q92 -26 100 -14" strokeWidth={3.2} />
      <path d="M120 18Q127 9 134 16Q141 9 148 18" strokeWidth={2.6} />
    </g>
  );
}

/**
 * Drawn upwards from its foot at 0, 0, so moving it means changing only the translation; the roof
 * tip at -90 ends up at y 490.
 */
function Lighthouse() {
  return (
    <g transform="translate(268 580)">
      <path d="M-10 0L-7 -62H7L10 0Z" fill="#fdfaf3" />
      <path d="M-9 -18L-8.2 -34H8.2L9 -18Z" fill="#cf6a43" />
      <path d="M-9 -62H9V-67H-9Z" fill="#31525a" />
      <path d="M-5.5 -67V-79H5.5V-67Z" fill="#f9d06b" />
      <path d="M-8 -79L0 -90L8 -79Z" fill="#31525a" />
    </g>
  );
}

/**
 * Three blades grow from one root. Each returns there with an absolute move, since the curves are
 * relative.
 */
function Grass({ x, y }: { readonly x: number; readonly y: number }) {
  return (
    <path
      d={`M${x} ${y}q-2 -26 -18 -40M${x} ${y}q0 -32 4 -46M${x} ${y}q4 -24 20 -34`}
      fill="none"
      stroke="#5f5433"
      strokeWidth={4}
      strokeLinecap="round"
    />
  );
}

/**
 * Here y is the foot and the width is 0.4 of the height: [1112, 730, 84] spans x 1095.2 to 1128.8
 * and peaks at y 646.
 */
function Spruces({ at }: { readonly at: readonly (readonly [x: number, y: number, height: number])[] }) {
  return at.map(([x, y, height]) => (
    <path key={x} d={`M${x - height * 0.2} ${y}L${x} ${y - height}L${x + height * 0.2} ${y}Z`} />
  ));
}
