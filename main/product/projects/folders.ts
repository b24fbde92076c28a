import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type { ProjectFileSearchView, ProjectFilesView } from '../../contracts/product-api/projects/files.ts';
import type { ProjectFolderLink } from '../../contracts/product-api/projects/members.ts';
import type {
  ProjectMoveDestination,
  ProjectMovePreview,
} from '../../contracts/product-api/projects/moves.ts';
import type { ProjectEntry } from '../../local-data/records.ts';

type Path = readonly string[];

/** A folder of this device, by its handle. */
export interface FolderSource {
  readonly kind: 'existing_folder';
  readonly workspaceHandleId: string;
}

/** What a move copied: where to, and which paths it made there, in their order. */
export interface MoveCopy {
  readonly destination: string;
  readonly created: readonly string[];
}

/** The folders of the member's projects, as far as they are on this device. */
export interface ProjectFolders {
  /** Registers the folder and shares it with the organization. The answer has a `shared_id` once that is done. */
  prepareShared(folder: {
    readonly organizationId: string;
    readonly projectName: string;
    readonly source: FolderSource;
  }): Promise<WorkspaceSelection>;
  /** Best first. */
  folderSuggestions(project: ProjectEntry): Promise<NonNullable<ProjectFolderLink>['suggestions']>;
  linkedHere(project: ProjectEntry): Promise<boolean>;
  /** This device's handle of a shared project's folder. */
  folderHandle(project: ProjectEntry): Promise<string | null>;

  /** Null when the folder cannot be reached here. */
  moveSource(project: ProjectEntry): Promise<{
    readonly label: string;
    readonly entries: NonNullable<ProjectMovePreview['entries']>;
  } | null>;
  checkMoveDestination(
    project: ProjectEntry,
    workspaceHandleId: string,
    entries: readonly string[],
  ): Promise<ProjectMoveDestination>;
  /** Leaves nothing behind when it fails. */
  copyForMove(
    project: ProjectEntry,
    workspaceHandleId: string,
    entries: readonly string[],
    options: {
      readonly signal: AbortSignal;
      readonly onProgress: (copied: number, total: number) => void;
    },
  ): Promise<MoveCopy>;
  removeMoveCopy(copy: MoveCopy): Promise<void>;
  /** `sections` names the workflow processes whose memory goes along. */
  copyMoveMemory(
    project: ProjectEntry,
    copy: MoveCopy,
    newProjectId: string,
    sections: 'all' | readonly string[],
  ): Promise<void>;
  trashEntries(project: ProjectEntry, entries: readonly string[]): Promise<void>;
  removeMemory(project: ProjectEntry): Promise<void>;

  files(project: ProjectEntry, path: Path): Promise<ProjectFilesView>;
  search(project: ProjectEntry, query: string): Promise<ProjectFileSearchView>;
  open(project: ProjectEntry, path: Path): Promise<void>;
  reveal(project: ProjectEntry, path: Path): Promise<void>;
  copyPath(project: ProjectEntry, path: Path): Promise<void>;
  fileLocation(project: ProjectEntry, path: Path): Promise<string>;
}
