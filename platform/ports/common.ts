/**
 * Types that several ports share: an undo callback, a rectangle and something cancellable.
 */
export type Remove = () => void;

export interface Bounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface Cancellable {
  cancel(): void;
}
