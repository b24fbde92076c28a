/*
 * Builds one HTML document as a string, once, when the module is loaded. The card table becomes
 * markup through a small function, and the style sheet and the product mark are set into the same
 * template. Values start as placeholders, and the three buttons that depend on the runtime's state
 * start disabled, so the page makes sense before any data arrives. The element ids are a contract
 * with whatever fills the page, and an id changed on one side only leaves its element as first
 * drawn. The console encodes the finished string into the address that it loads and later compares
 * against.
 */
import { MARK } from '../../contracts/desktop/product-mark.ts';

/** Each card with the id that the bridge script fills. */
const CARDS = [
  ['application', 'Application'],
  ['interface-recovery', 'Interface recovery'],
  ['startup', 'Startup'],
  ['harness', 'OpenCode'],
  ['bridge', 'Browser bridge'],
  ['cloud', 'Desktop session'],
  ['local-data', 'Local data'],
  ['updater', 'Updater'],
  ['diagnostic-upload', 'Diagnostic upload'],
  ['interface-health', 'Interface health'],
] as const;

/**
 * Both colour schemes define the same set of variables, and the rules below use only those names,
 * so a new colour needs a value in each block. The cards stand four to a row and two at 900 pixels
 * or less, which includes the window's minimum width of 720. An event row has three fixed columns,
 * 62, 60 and 120 pixels, and leaves the rest to code and attributes; its four tracks must match
 * the four headings. The zero minimum in minmax, with overflow-wrap, lets long codes break instead
 * of widening the grid. The policy in the page must keep allowing inline styles, or none of this
 * applies.
 */
const STYLE = `
:root {
  color-scheme: light dark;
  --background: #f7f5f1; --surface: #ffffff; --text: #29251c; --quiet: #625b50; --border: #ded9d1;
  --accent: #084f5b; --accent-text: #ffffff; --focus: #008397;
  --info: #265a90; --warning: #814f11; --critical: #a52522;
}
@media (prefers-color-scheme: dark) {
  :root {
    --background: #0f1417; --surface: #1f262a; --text: #ebe9e5; --quiet: #a2abaf; --border: #2e353a;
    --accent: #86d1da; --accent-text: #071d23; --focus: #50c4d4;
    --info: #91bff0; --warning: #efbe77; --critical: #f3958d;
  }
}
* { box-sizing: border-box; }
body {
  margin: 0; padding: 24px; background: var(--background); color: var(--text);
  font: 13px/20px system-ui, sans-serif;
}
h1 { margin: 0; font-size: 20px; line-height: 28px; letter-spacing: -0.01em; }
h2 { margin: 12px 0 8px; font-size: 13px; }
p { margin: 0; }
.subtitle, footer, .label, .detail, .head { color: var(--quiet); }
.actions { display: flex; flex-wrap: wrap; gap: 8px; margin: 12px 0 8px; }
button {
  height: 30px; padding: 0 12px; border: 1px solid var(--border); border-radius: 8px;
  background: var(--surface); color: var(--text); font: 600 13px/20px system-ui, sans-serif;
}
button:hover { background: color-mix(in srgb, var(--text) 5%, var(--surface)); }
button:active { background: color-mix(in srgb, var(--text) 9%, var(--surface)); }
button.primary { border-color: var(--accent); background: var(--accent); color: var(--accent-text); }
button:disabled { opacity: 0.45; cursor: not-allowed; }
:focus-visible { outline: 2px solid var(--focus); outline-offset: 2px; }
#notice { min-height: 20px; color: var(--info); font-size: 12px; }
.cards { display: grid; grid-template-columns: repeat(4, minmax(0, 1fr)); gap: 10px; }
.card { padding: 10px 12px; border: 1px solid var(--border); border-radius: 8px; background: var(--surface); }
.label, .detail { font-size: 11px; line-height: 16px; }
.label { font-weight: 500; }
.value { font-size: 14px; font-weight: 600; }
.value, .detail { overflow-wrap: anywhere; }
.table { border: 1px solid var(--border); border-radius: 8px; background: var(--surface); overflow: hidden; }
#events { max-height: 360px; overflow: auto; }
.row {
  display: grid; grid-template-columns: 62px 60px 120px minmax(0, 1fr); gap: 10px; padding: 4px 12px;
  border-top: 1px solid var(--border); font-size: 12px; line-height: 18px; font-variant-numeric: tabular-nums;
}
.row > * { overflow-wrap: anywhere; }
.head { border-top: 0; font-size: 11px; font-weight: 500; }
.empty { padding: 8px 12px; border-top: 1px solid var(--border); color: var(--quiet); }
.level { font-weight: 600; }
.info { color: var(--info); }
.warning { color: var(--warning); }
.error { color: var(--critical); }
.debug { color: var(--quiet); }
footer { display: flex; gap: 24px; justify-content: space-between; margin-top: 20px; font-size: 11px; line-height: 16px; }
#captured-at { white-space: nowrap; }
@media (max-width: 900px) { .cards { grid-template-columns: repeat(2, minmax(0, 1fr)); } }
`;

/**
 * Each pair yields two elements to fill: harness, for instance, gives one with the id harness that
 * first reads Loading… and an empty one with the id harness-detail. Id and label go into the
 * markup unescaped, which works because they are constants from the table; text from elsewhere
 * would need escaping. The table's order is the order on the page, and the privacy card follows
 * outside the table, without an id, because its text is fixed. This constant must stay above the
 * document, whose template calls it while the module is being evaluated.
 */
const card = ([id, label]: (typeof CARDS)[number]) =>
  `<div class="card"><p class="label">${label}</p><p class="value" id="${id}">Loading…</p><p class="detail" id="${id}-detail"></p></div>`;

/** The whole page. It has no script of its own and may load nothing; the window's bridge script fills it. */
export const RUNTIME_DIAGNOSTICS_DOCUMENT = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<link rel="icon" href="data:image/svg+xml,${encodeURIComponent(MARK)}">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src 'none'; connect-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'">
<title>Ostrel Runtime Diagnostics</title>
<style>${STYLE}</style>
</head>
<body>
<header>
<h1>Ostrel Runtime Diagnostics</h1>
<p class="subtitle">Live, sanitized state from the desktop runtime, the browser bridge and the OpenCode engine process.</p>
<div class="actions" role="group" aria-label="Diagnostic actions">
<button type="button" id="refresh">Refresh</button>
<button type="button" id="reload-interface" disabled>Reload interface</button>
<button type="button" id="retry-runtime" disabled>Retry runtime</button>
<button type="button" id="restart-opencode" class="primary" disabled>Restart OpenCode</button>
<button type="button" id="open-log-folder">Open log folder</button>
<button type="button" id="copy-support-report">Copy support report</button>
</div>
<p id="notice" role="status" aria-live="polite"></p>
</header>
<main>
<section aria-labelledby="state-heading">
<h2 id="state-heading">Current state</h2>
<div class="cards">
${CARDS.map(card).join('\n')}
<div class="card"><p class="label">Privacy boundary</p><p class="value">Sanitized</p><p class="detail">No prompts, responses, credentials, sidecar address, local paths, or raw SDK objects.</p></div>
</div>
</section>
<section aria-labelledby="events-heading">
<h2 id="events-heading">Recent operational events</h2>
<div class="table">
<div class="row head"><span>Time</span><span>Level</span><span>Component</span><span>Code and attributes</span></div>
<div id="events" role="log" aria-live="off" aria-labelledby="events-heading" tabindex="0"><p class="empty">Waiting for Runtime events…</p></div>
</div>
</section>
</main>
<footer>
<span>Events and resource samples use rotating private 1 MiB logs. Native dumps: Open log folder → crashes. Dumps may contain process memory; they are never uploaded or copied into the support report.</span>
<span id="captured-at"></span>
</footer>
</body>
</html>
`;
