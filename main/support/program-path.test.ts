import { expect, test } from 'vitest';
import { programPath } from './program-path.ts';

test('programs that the application runs come from no place where others or an agent can put one', () => {
  const PATH = '/usr/local/bin:/home/ann/bin::bin:/tmp/node_modules/.bin:/usr/bin';
  expect(programPath({ HOME: '/home/ann', PATH })).toBe('/usr/local/bin:/usr/bin');
});
