import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { ApproveDownload } from './downloads.ts';

export interface DriverNeeds {
  readonly scope: LocalDataScope;
  readonly changed: (owner: string) => void;
  /** The service goes on adding to this set. */
  readonly protectedPorts: ReadonlySet<number>;
  readonly approveDownload: ApproveDownload;
}
