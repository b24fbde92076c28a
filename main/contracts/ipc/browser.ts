import { z } from 'zod';
import { absoluteUrl } from '../values/text-forms.ts';

const identifier = z.string().min(1).max(160);
const session = { sessionId: identifier };
const tab = { ...session, tabId: z.string() };
const length = z.number().min(0).max(20_000);

/** What a member does with the browser of a chat. */
export const BrowserUiRequestSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('state'), ...session }),
  /** Signs the account out of all websites, once the member has confirmed. */
  z.strictObject({ kind: z.literal('clear'), ...session }),
  z.strictObject({
    kind: z.literal('navigation'),
    ...tab,
    direction: z.enum(['back', 'forward', 'reload']),
  }),
  z.strictObject({
    kind: z.literal('control'),
    ...session,
    action: z.enum(['take', 'continue', 'stop', 'block']),
  }),
  /** Shows a tab inside the window; without bounds it is hidden. */
  z.strictObject({
    kind: z.literal('present'),
    ...session,
    tabId: z.string().nullable(),
    appearance: z
      .strictObject({
        color: z.string().regex(/^#[0-9a-f]{6}$/i),
        bottomRadius: z.number().min(0).max(100),
      })
      .exactOptional(),
    bounds: z.strictObject({ x: z.number(), y: z.number(), width: length, height: length }).nullable(),
  }),
  /** Without a tab the address opens in a new one. */
  z.strictObject({
    kind: z.literal('navigate'),
    ...session,
    tabId: z.string().nullable(),
    url: absoluteUrl(8192),
  }),
  z.strictObject({ kind: z.literal('close'), ...tab }),
  /** Answers a website's request for a login; null declines. */
  z.strictObject({
    kind: z.literal('signIn'),
    ...tab,
    requestId: identifier,
    credentials: z
      .strictObject({ username: z.string().min(1).max(256), password: z.string().min(1).max(1024) })
      .nullable(),
  }),
]);
export type BrowserUiRequest = z.infer<typeof BrowserUiRequestSchema>;

export const BrowserPreviewRequestSchema = z.strictObject({ ...session, tabId: identifier });
export type BrowserPreviewRequest = z.infer<typeof BrowserPreviewRequestSchema>;

const BrowserDownloadSchema = z.strictObject({
  id: identifier,
  tabId: identifier,
  filename: z.string().max(255),
  status: z.enum(['awaiting_approval', 'downloading', 'completed', 'failed', 'cancelled']),
  receivedBytes: z.number().min(0),
  totalBytes: z.number().min(0),
  /** The attachment under which the finished file was kept. */
  attachmentHandleId: z
    .string()
    .regex(/^attachment_[\da-f]{32}$/)
    .exactOptional(),
  error: z.string().exactOptional(),
});

/** A website asks for a login that only the member may give. */
const BrowserSignInSchema = z.strictObject({
  id: identifier,
  host: z.string().max(300),
  /** The name may need its Windows domain. */
  windows: z.boolean(),
  /** What is typed travels encrypted. */
  secure: z.boolean(),
  /** The website refused the login before this one. */
  rejected: z.boolean(),
});

/** The browser of one chat: the answer to every request, and what is told of every change. */
export const BrowserStateSchema = z.strictObject({
  sessionId: identifier,
  downloads: z.array(BrowserDownloadSchema).exactOptional(),
  /** Who drives it. */
  mode: z.enum(['idle', 'agent', 'human', 'stopped']),
  lastAgentTabId: identifier.nullable().exactOptional(),
  tabs: z.array(
    z.strictObject({
      id: identifier,
      url: z.string(),
      title: z.string(),
      loading: z.boolean(),
      /** The tab has no page to show until it is loaded again. */
      fault: z.enum(['unreachable', 'crashed']).exactOptional(),
      /** The steps that its history offers; absent for a tab that is not loaded. */
      canGo: z.strictObject({ back: z.boolean(), forward: z.boolean() }).exactOptional(),
      /** Unloaded to save memory; showing it loads it again. */
      sleeping: z.literal(true).exactOptional(),
      signIn: BrowserSignInSchema.exactOptional(),
    }),
  ),
});
export type BrowserState = z.infer<typeof BrowserStateSchema>;
