import type { FolderRequest } from './options.ts';

/**
 * What a step returns when it needs a folder of the member's choice. The picker is open outside the queue, and the step
 * then runs from its start again with that folder, since what it rests on may have changed meanwhile.
 */
export class FolderNeeded {
  readonly request: FolderRequest;

  constructor(request: FolderRequest = {}) {
    this.request = request;
  }
}
