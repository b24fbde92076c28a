import { access, constants, readlink } from 'node:fs/promises';
import path from 'node:path';
import { isWithin } from './contained-path.ts';

/** As many as Linux follows. */
const MAX_LINKS = 40;

interface LinkTrail {
  readonly target: string;
  /** The links and folders on the way that this user could replace, and so have the link lead to something else. */
  readonly links: readonly string[];
  readonly folders: readonly string[];
}

/** `link` has a real folder. Undefined for links that lead in a circle. */
export async function linkTrail(link: string): Promise<LinkTrail | undefined> {
  const links: string[] = [];
  const folders = new Set<string>();
  const names = [path.basename(link)];
  let target = path.dirname(link);
  for (let name = names.shift(); name !== undefined; name = names.shift()) {
    const place = path.join(target, name);
    const text = await readlink(place).catch(() => undefined);
    if (text === undefined) {
      folders.add(place);
      target = place;
      continue;
    }
    if (links.push(place) > MAX_LINKS) return undefined;
    if (path.isAbsolute(text)) target = path.parse(text).root;
    names.unshift(...text.split(path.sep).filter((part) => part !== '' && part !== '.'));
  }
  folders.delete(target);
  const around = [...folders].filter((folder) => !isWithin(folder, link));
  return { target, links: await replaceable(links), folders: await replaceable(around) };
}

async function replaceable(places: readonly string[]): Promise<string[]> {
  const parents = [...new Set(places.map((place) => path.dirname(place)))];
  const open = await Promise.all(
    parents.map((parent) =>
      access(parent, constants.W_OK).then(
        () => true,
        () => false,
      ),
    ),
  );
  return places.filter((place) => open[parents.indexOf(path.dirname(place))]);
}
