// What passes between a view in the main process and its surface in a window's page.

export const SURFACE_CHANNEL = 'layer:surface';

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface GlowState {
  readonly color: string;
  readonly point: (Point & { readonly sequence: number }) | null;
}

export interface SiteDialog {
  readonly type: 'alert' | 'confirm' | 'prompt';
  readonly host: string;
  readonly message: string;
  readonly defaultText: string;
}

/** A date, time or colour field whose own picker would open unseen. */
export interface PickerRequest {
  readonly type: string;
  readonly value: string;
  readonly min: string;
  readonly max: string;
}

export type ToSurface =
  | {
      readonly kind: 'place';
      readonly bounds: Point & { readonly width: number; readonly height: number };
      readonly bottomRadius: number;
    }
  | { readonly kind: 'remove' | 'focus' | 'blur' }
  | { readonly kind: 'picture'; readonly base64: string }
  | { readonly kind: 'cursor'; readonly cursor: string }
  | { readonly kind: 'copy'; readonly text: string }
  | { readonly kind: 'picker'; readonly picker: PickerRequest }
  | { readonly kind: 'dialog'; readonly dialog: SiteDialog | null }
  | { readonly kind: 'glow'; readonly glow: GlowState | null; readonly update: number };

export type MemberInput =
  | (Point & {
      readonly kind: 'mouse';
      readonly type: 'mousePressed' | 'mouseReleased' | 'mouseMoved';
      readonly button: number;
      readonly buttons: number;
      readonly clickCount: number;
      readonly modifiers: number;
    })
  | (Point & {
      readonly kind: 'wheel';
      readonly deltaX: number;
      readonly deltaY: number;
      readonly modifiers: number;
    })
  | {
      readonly kind: 'key';
      readonly down: boolean;
      readonly key: string;
      readonly code: string;
      readonly keyCode: number;
      readonly location: number;
      readonly repeat: boolean;
      readonly modifiers: number;
      readonly text: string;
    }
  | { readonly kind: 'text' | 'composition'; readonly text: string };

export type FromSurface =
  | MemberInput
  /** The surface is new, or its window moved to a screen of another density. */
  | { readonly kind: 'ready'; readonly scale: number }
  | { readonly kind: 'drawn' }
  | { readonly kind: 'picked'; readonly value: string }
  | { readonly kind: 'dialog-closed'; readonly accept: boolean; readonly text: string }
  | { readonly kind: 'glow-settled'; readonly update: number };

/** From the layer's script inside an embedded page. */
export type FromGuest =
  | { readonly kind: 'title'; readonly title: string }
  | Extract<ToSurface, { kind: 'cursor' | 'copy' | 'picker' }>;
