/*
 * Defines what an agent may ask of the browser as one zod union and gives each kind of request a
 * progress text for the chat. Parsing first picks the variant by its kind and then checks that
 * variant's fields; the strict objects reject a key they don't list. The small field groups are
 * spread into the variants, so a changed bound applies wherever the group is used. The label
 * record is keyed by the inferred type, so a new kind doesn't compile until it has a label.
 */
import { z } from 'zod';
import { absoluteUrl } from '../values/text-forms.ts';

/**
 * Only the length is checked, so a well-formed tabId or ref may still name a tab or element that
 * is gone.
 */
const identifier = z.string().min(1).max(160);
/**
 * Shared by download, open and navigate, so an address that one of them accepts passes the other
 * two as well.
 */
const address = absoluteUrl(8192);
/**
 * Has no minimum, because an option's value may be the empty string. The check on select therefore
 * compares with undefined instead of testing for truth: value '' alone passes, while value ''
 * together with label 'A' is refused.
 */
const choice = z.string().max(2000);

/**
 * A plain group of fields and not a schema. Spreading it keeps each variant a single strict
 * object, so tabId counts as a known key there.
 */
const tab = { tabId: identifier };
/**
 * Carries tabId along with ref, so an operation on an element must name its tab too. The download
 * variant spreads only the tab and keeps ref optional, since a url can take its place.
 */
const element = { ...tab, ref: identifier };
/** What the agent expects to follow, so that the tool waits for it. */
const expectations = {
  waitForNavigation: z.boolean().exactOptional(),
  waitForDownload: z.boolean().exactOptional(),
};

/** One thing that an agent does with the managed browser. */
export const BrowserOperationSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('tabs') }),
  z.strictObject({ kind: z.literal('preview'), path: z.string().min(1).max(1024) }),
  z.strictObject({ kind: z.literal('downloads'), wait: z.boolean().exactOptional() }),
  z
    .strictObject({
      kind: z.literal('download'),
      ...tab,
      url: address.exactOptional(),
      ref: identifier.exactOptional(),
    })
    .refine(
      ({ url, ref }) => (url === undefined) !== (ref === undefined),
      'Choose a URL or a link reference.',
    ),
  z.strictObject({
    kind: z.literal('upload'),
    ...element,
    attachmentHandleId: z.string().regex(/^attachment_[\da-f]{32}$/),
  }),
  z.strictObject({ kind: z.literal('forward'), ...tab }),
  z.strictObject({ kind: z.literal('open'), url: address }),
  z.strictObject({ kind: z.literal('navigate'), ...tab, url: address }),
  z.strictObject({
    kind: z.literal('snapshot'),
    ...tab,
    query: z.string().max(200).exactOptional(),
    interactiveOnly: z.boolean().exactOptional(),
    offset: z.int().min(0).max(100_000).exactOptional(),
    limit: z.int().min(1).max(100).exactOptional(),
  }),
  z
    .strictObject({
      kind: z.literal('select'),
      ...element,
      ...expectations,
      value: choice.exactOptional(),
      label: choice.exactOptional(),
    })
    .refine(
      ({ value, label }) => (value === undefined) !== (label === undefined),
      'Choose an exact option value or label.',
    ),
  z.strictObject({ kind: z.literal('screenshot'), ...tab }),
  z.strictObject({ kind: z.literal('click'), ...element, ...expectations }),
  z.strictObject({ kind: z.literal('fill'), ...element, text: z.string().max(50_000) }),
  z.strictObject({
    kind: z.literal('press'),
    ...tab,
    key: z.enum(['Enter', 'Tab', 'Escape', 'ArrowDown', 'ArrowUp', 'Backspace']),
    ...expectations,
  }),
  z.strictObject({ kind: z.literal('scroll'), ...tab, direction: z.enum(['up', 'down']) }),
  z.strictObject({ kind: z.literal('back'), ...tab }),
  z.strictObject({ kind: z.literal('reload'), ...tab }),
  z.strictObject({ kind: z.literal('close'), ...tab }),
]);
/**
 * The two either-or checks are not part of this type. A download with a tabId but neither url nor
 * ref compiles and fails only when it is parsed.
 */
export type BrowserOperation = z.infer<typeof BrowserOperationSchema>;

/** What a chat shows while the agent does it. */
export const BROWSER_OPERATION_LABELS: Readonly<Record<BrowserOperation['kind'], string>> = {
  tabs: 'Looking at the open tabs',
  preview: 'Opening a preview',
  downloads: 'Checking the downloads',
  download: 'Downloading a file',
  upload: 'Uploading a file',
  forward: 'Going forward',
  open: 'Opening a page',
  navigate: 'Going to a page',
  snapshot: 'Reading the page',
  select: 'Choosing an option',
  screenshot: 'Taking a screenshot',
  click: 'Clicking',
  fill: 'Filling in a field',
  press: 'Pressing a key',
  scroll: 'Scrolling',
  back: 'Going back',
  reload: 'Reloading the page',
  close: 'Closing a tab',
};
