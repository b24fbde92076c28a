/**
 * Holds two Markdown texts that tell an agent how to make an HTML page and how to check it. They
 * are plain constants without substitutions, and they describe the same preview from two sides:
 * the first says that a page has no lasting storage there, the second how a page can still hand
 * over its state. A limit or behaviour of the preview that changes here may need changing in both.
 * A new backtick or `${` inside either text would have to be escaped.
 */
export const ARTIFACTS_SKILL_BODY = `# Artifacts

An artifact is an HTML page that the user opens beside the chat or in a window of its own.

## Files

- Write one self-contained page with a telling name and a title. Keep styles and scripts inline, or in files beside the page that it references by relative paths.
- The preview is sandboxed: it has no logins and no lasting browser storage, and most remote resources are blocked. Put the data into the page.
- Change an existing artifact in place rather than writing a second version, and link to it in your answer.

## Size

- The panel is about 640 pixels wide and can be enlarged. Use a fluid layout that works from 360 pixels up, with a viewport meta tag.
- Let the page scroll down, never sideways. A wide table scrolls inside its own container.
- Slides keep 16:9 and scale to the available width.

## Default design

Follow the user's brand or example where there is one. Otherwise:

- Lead with the answer: a clear heading, then the few figures or findings that matter.
- Use the system's typeface at 15 pixels or more, lines of at most 75 characters, generous space, and one accent colour.
- Support light and dark with prefers-color-scheme, with a contrast of at least 4.5 to 1.
- Label charts directly, with units. Never tell things apart by colour alone, and never invent data.
- Use real headings, buttons and labels, so that everything works by keyboard. Every control must do something.
`;

/**
 * The text opens with a second-level heading, so it reads as a section and not as a document of
 * its own. It states a contract with whatever dispatches the two events: names, version 1 and the
 * `state` and `error` fields have to agree on both sides. Handlers must be synchronous because
 * dispatching a DOM event does not wait for promises, so a state set after an `await` would come
 * too late. The limit of 64 Ki is 65,536 characters.
 */
export const ARTIFACT_PREVIEW_STATE_GUIDE = `## Reviewing HTML yourself

Check generated HTML or slides by calling the browser tool with kind preview and a workspace-relative path, for example outputs/slides.html. The runtime starts its own private preview server and returns a tab id for snapshots, screenshots and interactions. Never start another server or open file:// addresses.

A preview is an immutable snapshot, so preview again after editing. Local files that travel with the page are served, remote resources follow the preview allow-list, and everything else is blocked. Preview tabs have no saved website logins and need no website approval.

## Preserving interactive preview state

The runtime looks at open previews when agent runs finish. Changed HTML and its local assets load in a fresh sandbox, while unchanged bundles keep their live state. The scroll position and identifiable controls are restored best effort, and no browser storage survives a replacement.

Interactive pages should answer two optional, synchronous document events:

- "ostrel:preview-capture": when event.detail.version is 1, store a small JSON-serialisable object with a schema version of its own in event.detail.state.
- "ostrel:preview-restore": validate the version and the state's schema, then restore the compatible choices through the page's normal rendering.

Catch every error and set event.detail.error to true. Never use asynchronous handlers. Keep the state under 64 Ki characters, and include no secrets, file contents, computed results, page nodes or functions. Use stable element ids: the viewer never replays clicks or form submissions.`;
