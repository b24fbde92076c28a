import { expect, test } from 'vitest';
import { programPath } from './program-path.ts';

test('programs that the application runs come from no place where others or an agent can put one', () => {
  const PATH = '/usr/local/bin:/home/ann/bin::bin:/tmp/node_modules/.bin:/data/ann/bin:/usr/bin';
  const isOpen = (folder: string) => folder.startsWith('/data');
  expect(programPath({ HOME: '/home/ann', PATH }, isOpen)).toBe('/usr/local/bin:/usr/bin');
});
