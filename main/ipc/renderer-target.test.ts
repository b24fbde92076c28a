/*
 * Checks which page is chosen as the window's own and which addresses then count as that page. The
 * three targets cover the packaged origin, a single exact document and a development server.
 */
import { expect, test } from 'vitest';
import { isAllowedRendererNavigation, resolveRendererTarget } from './renderer-target.ts';

/**
 * A packaged build ignores the development address, so even this foreign one does not throw.
 */
const packaged = resolveRendererTarget({ packaged: true, developmentUrl: 'http://evil.example' });
/**
 * Any entry other than `index.html` demands the exact address, which is why `?x` is refused
 * further down.
 */
const exact = resolveRendererTarget({ packaged: true, entryPath: 'card.html' });
const development = resolveRendererTarget({ packaged: false, developmentUrl: 'http://localhost:5173' });

test.each([
  [packaged, 'ostrel-app://renderer/any/path?x#y', true],
  [packaged, 'ostrel-app://ann@renderer/index.html', false],
  [packaged, 'https://renderer/index.html', false],
  [packaged, 'ostrel-app://renderer.evil/index.html', false],
  [packaged, 'not an address', false],
  [exact, 'ostrel-app://renderer/card.html', true],
  [exact, 'ostrel-app://renderer/card.html?x', false],
  [development, 'http://localhost:5173/other', true],
  [development, 'http://127.0.0.1:5173/', false],
])('%o allows %s: %s', (target, address, allowed) => {
  expect(isAllowedRendererNavigation(address, target)).toBe(allowed);
});

// Loopback alone is not enough: a user name in the address or a protocol other than http and https
// stops the start as well.
test.each(['http://127.0.0.2:1', 'http://ann@localhost:1', 'file:///x', ''])(
  'a development server at %j stops the start',
  (developmentUrl) => {
    expect(() => resolveRendererTarget({ packaged: false, developmentUrl })).toThrow('loopback-only');
  },
);
