// Downloads a SharePoint file of the given size from the given server, and prints the most memory that took, in MB.
import process from 'node:process';
import { microsoftRemote } from '../../main/projects/cloud/microsoft.ts';

const [origin = '', size = '', destination = ''] = process.argv.slice(2);
const metadata = {
  structuredContent: { '@microsoft.graph.downloadUrl': 'https://acme.sharepoint.com/file' },
};
const connector = { call: async () => metadata, read: async () => null };
const remote = microsoftRemote({ driveId: 'd', itemId: 'i' }, connector, (_link, init) =>
  fetch(`${origin}/${size}`, init),
);
await remote.download(
  { id: 'f', name: 'film.mov', folder: false, size: Number(size), version: '', precondition: '' },
  destination,
);
console.log(process.resourceUsage().maxRSS / 1024);
