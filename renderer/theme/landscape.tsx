import { useId, type CSSProperties } from 'react';
import { DETAILS } from './landscape-details.tsx';
import type { Palette } from '../../main/contracts/desktop/palettes.ts';
import { LANDSCAPES, SHAPES, type Landscape as Place, type Shape } from './landscapes.ts';

/** Which part of the picture shows: "x y width height" in its frame of 1600 by 900. */
const CROPS = {
  whole: '0 0 1600 900',
  /** Beside the sign-in form. */
  panel: '770 0 562 900',
  /** Above it in a narrow window; nothing stands behind the mark. */
  band: '420 380 1180 278',
  /** Down to the horizon, which then is the edge of the sheet. */
  sky: '0 0 1600 600',
  strip: '60 290 1500 470',
  tile: '560 180 800 560',
} as const;

/** How large the birds are, and how high they fly. */
const BIRDS: Partial<Record<keyof typeof CROPS, object>> = {
  /** Below the words that stand before the sky. */
  panel: { '--birds-y': '392px' },
  strip: { '--birds': 0.72 },
};

interface LandscapeProps {
  readonly palette: Palette;
  readonly crop?: keyof typeof CROPS;
  /** Where the sun or the moon stands instead of its usual place; null hides it. */
  readonly disc?: { readonly x: number; readonly y: number } | null;
  readonly className?: string | undefined;
}

/** The place that belongs to a palette. It is a picture only: nothing in it is worth reading out. */
export function Landscape({ palette, crop = 'whole', disc, className }: LandscapeProps) {
  const id = useId();
  const place: Place = LANDSCAPES[palette];
  const dark = palette === 'dark';
  const sun = disc === null ? null : { ...place.disc, ...disc };
  const top = Number(CROPS[crop].split(' ')[1]);
  return (
    <svg
      viewBox={CROPS[crop]}
      preserveAspectRatio="xMidYMax slice"
      className={className}
      style={BIRDS[crop] as CSSProperties | undefined}
      aria-hidden="true"
    >
      <defs>
        <linearGradient id={`${id}sky`} x1="0" y1="0" x2="0" y2="1">
          {place.sky.map((colour, index) => (
            <stop key={colour} offset={[0, 0.42, 0.68][index]} stopColor={colour} />
          ))}
        </linearGradient>
        <radialGradient id={`${id}glow`}>
          {[0.6, 0.26, 0].map((opacity, index) => (
            <stop
              key={opacity}
              offset={[0, 1 / 3, 1][index]}
              stopColor={place.disc.colour}
              stopOpacity={dark ? opacity / 2 : opacity}
            />
          ))}
        </radialGradient>
        {place.layers.map(([shape, colour]) => (
          <LayerShade key={shape} id={id + shape} shape={shape} colour={colour} place={place} dark={dark} />
        ))}
      </defs>
      <path d="M0 0H1600V900H0Z" fill={`url(#${id}sky)`} />
      {/* Above the crop, it would leave a glow without a source. */}
      {sun && sun.y + sun.radius > top && (
        <>
          <circle cx={sun.x} cy={sun.y} r={sun.radius * 6} fill={`url(#${id}glow)`} />
          <circle cx={sun.x} cy={sun.y} r={sun.radius} fill={sun.colour} />
        </>
      )}
      {place.layers.map(([shape]) => (
        <g key={shape}>
          <path d={SHAPES[shape]} fill={`url(#${id}${shape})`} />
          {shape === 'water' && <Glitter x={(sun ?? place.disc).x} colour={place.disc.colour} />}
        </g>
      ))}
      {DETAILS[palette]?.()}
    </svg>
  );
}

const NEAR_SHAPES: readonly Shape[] = ['rise', 'slope', 'near'];

/** Every layer fades into the air at its foot, far ones more than near ones. */
function LayerShade({ id, shape, colour, place, dark }: LayerShadeProps) {
  const [top, foot] = shape === 'slope' || shape === 'near' ? [700, 1000] : [440, 720];
  const share = dark ? 74 : NEAR_SHAPES.includes(shape) ? 84 : 60;
  const air = dark ? '#35606b' : place.sky[2];
  return (
    <linearGradient id={id} gradientUnits="userSpaceOnUse" x1="0" y1={top} x2="0" y2={foot}>
      <stop offset="0" stopColor={colour} />
      <stop offset="1" stopColor={mix(colour, air, share / 100)} />
    </linearGradient>
  );
}

interface LayerShadeProps {
  readonly id: string;
  readonly shape: Shape;
  readonly colour: string;
  readonly place: Place;
  readonly dark: boolean;
}

function Glitter({ x, colour }: { readonly x: number; readonly colour: string }) {
  const strokes = [150, 118, 84, 132, 66, 96, 44];
  return (
    <g stroke={colour} strokeWidth={3} strokeLinecap="round" opacity={0.6}>
      {strokes.map((width, index) => {
        const start = x - width / 2 + (index % 2 === 0 ? -14 : 18);
        return <path key={width} d={`M${start} ${612 + index * 14}h${width}`} />;
      })}
    </g>
  );
}

function mix(colour: string, other: string, share: number): string {
  const channel = (text: string, index: number) =>
    Number.parseInt(text.slice(1 + index * 2, 3 + index * 2), 16);
  const channels = [0, 1, 2].map((index) =>
    Math.round(channel(colour, index) * share + channel(other, index) * (1 - share)),
  );
  return `#${channels.map((value) => value.toString(16).padStart(2, '0')).join('')}`;
}
