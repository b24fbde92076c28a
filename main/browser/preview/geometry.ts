/*
 * Holds the pure arithmetic for placing a preview: requested bounds are cut to the window's
 * content area, and a page's measured width gives the zoom that fits it.
 */
import type { Size } from '../../../platform/ports.ts';
import {
  MIN_HTML_PREVIEW_ZOOM,
  type HtmlPreviewMetrics,
  type PreviewBounds,
} from '../../contracts/ipc/previews.ts';

class InvalidPreviewBoundsError extends Error {
  override readonly name = 'InvalidPreviewBoundsError';
  readonly code = 'preview-bounds-invalid';

  constructor() {
    super('Interactive preview bounds are outside the owning window');
  }
}

export function clampPreviewBounds({ x, y, width, height }: PreviewBounds, content: Size): PreviewBounds {
  if (x >= content.width || y >= content.height) throw new InvalidPreviewBoundsError();
  return { x, y, width: Math.min(width, content.width - x), height: Math.min(height, content.height - y) };
}

/** The zoom at which a page is as wide as its view. It is never enlarged. */
export function fittingZoom(metrics: HtmlPreviewMetrics | null, viewWidth: number): number {
  if (!metrics?.width) return 1;
  // With a view 800 wide, a page of 985 and a gutter of 15 give 800 / 1000 = 0.8, unless the
  // minimum is higher.
  return Math.max(MIN_HTML_PREVIEW_ZOOM, Math.min(1, viewWidth / (metrics.width + (metrics.gutter ?? 0))));
}
