import { parseHttpUrl } from '../../../contracts/links/destinations.ts';
import { ApiImportError } from '../errors.ts';

/** Where each format keeps the parts of an answer, and how it is asked to count. */
export const FORMATS = {
  verbose: {
    rows: '/d/results',
    nextLink: '/d/__next',
    count: '/d/__count',
    countQuery: { $inlinecount: 'allpages', $top: '1' },
  },
  value: {
    rows: '/value',
    nextLink: '/@odata.nextLink',
    count: '/@odata.count',
    countQuery: { $count: 'true', $top: '1' },
  },
} as const;

export function odataService(serviceRoot: string): { origin: string; basePath: string } {
  const url = parseHttpUrl(serviceRoot);
  if (!url || url.search || url.hash) throw new ApiImportError('unsupported_server');
  return { origin: url.origin, basePath: url.pathname.replace(/\/\$metadata\/?$/i, '').replace(/\/+$/, '') };
}

/** Query entries that send each argument as the OData option of its name. */
export function systemOptions(...names: readonly string[]) {
  return names.map((argument) => ({ argument, name: `$${argument}` }));
}
