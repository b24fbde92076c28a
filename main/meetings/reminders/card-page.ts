/**
 * Holds the reminder card's page as two strings, the styles and the HTML document that takes them
 * in. The card starts hidden, and empty notes, notice and countdown take no space because of the
 * :empty rule, so clearing a text is enough to remove it. The content policy admits inline styles
 * only; an image, script or outside stylesheet added to the markup would be blocked. Element order
 * matters to the sibling rules: guests may wrap only when the recording line right after them is
 * visible, and pause and stop share the full width while the keep button before them is hidden.
 */
const STYLE = `
:root {
  color-scheme: light dark;
  --surface: #ffffff; --text: #29251c; --muted: #625b50; --border: #ded9d1;
  --accent: #084f5b; --accent-text: #ffffff; --focus: #008397; --warning: #814f11; --sun: #f3b755;
}
@media (prefers-color-scheme: dark) {
  :root {
    --surface: #1f262a; --text: #ebe9e5; --muted: #a2abaf; --border: #3d464b;
    --accent: #86d1da; --accent-text: #071d23; --focus: #50c4d4; --warning: #efbe77; --sun: #efbe77;
  }
}
* { box-sizing: border-box; margin: 0; }
[hidden], .note:empty, #notice:empty, #starts-in:empty { display: none !important; }
body {
  height: 100vh; overflow: hidden; background: var(--surface); color: var(--text);
  font: 13px/19px system-ui, sans-serif; user-select: none; app-region: drag;
}
main { display: flex; flex-direction: column; height: 100%; padding: 14px 16px 16px 18px; }
.top { display: flex; align-items: center; gap: 8px; margin-bottom: 2px; }
h1, .line { flex: none; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
h1 { flex: 1; font-size: 17px; line-height: 24px; letter-spacing: -0.01em; }
.line, .note { color: var(--muted); }
#guests:has(+ #rec:not([hidden])) { white-space: normal; }
#starts-in {
  flex: none; padding: 0 9px; border-radius: 10px; background: var(--sun); color: #29251c;
  font-size: 11px; font-weight: 600; line-height: 20px;
}
#rec { display: flex; align-items: center; gap: 10px; margin-top: 8px; color: var(--warning); font-weight: 600; }
#rec-time { font-size: 22px; line-height: 28px; font-variant-numeric: tabular-nums; }
.dot { width: 10px; height: 10px; margin: 0 2px 0 4px; border-radius: 50%; background: currentColor; animation: pulse 1.6s infinite; }
@keyframes pulse { 50% { box-shadow: 0 0 0 4px color-mix(in srgb, currentColor 22%, transparent); } }
#rec.paused { color: var(--muted); }
#rec.paused .dot { animation: none; }
@media (prefers-reduced-motion: reduce) { .dot { animation: none; } }
/* With long texts the notes make room for the notice and the buttons. */
.notes { display: flex; flex-flow: column wrap; min-height: 0; margin-top: 7px; overflow: hidden; }
.note, #notice { width: 100%; font-size: 12px; line-height: 16px; }
#notice { color: var(--warning); font-weight: 600; }
.actions { display: flex; gap: 8px; margin-top: auto; padding-top: 6px; }
button {
  min-height: 32px; padding: 0 12px; border: 1px solid var(--border); border-radius: 8px; background: none;
  color: inherit; font: 600 13px/14px system-ui, sans-serif; app-region: no-drag;
}
button:hover { background: color-mix(in srgb, var(--text) 6%, transparent); }
button:disabled { opacity: 0.45; }
:focus-visible { outline: 2px solid var(--focus); outline-offset: 2px; }
.primary { flex: 1; border-color: var(--accent); background: var(--accent); color: var(--accent-text); }
.primary:hover { background: color-mix(in srgb, var(--accent-text) 10%, var(--accent)); }
#join, #snooze, #pause, #stop { white-space: nowrap; }
#keep[hidden] ~ button { flex: 1; }
#snooze, #close { border-color: transparent; }
#stop { color: var(--warning); }
#close { flex: none; width: 24px; min-height: 24px; margin-right: -6px; padding: 0; color: var(--muted); font: 20px/20px system-ui, sans-serif; }
`;

/** The whole page. It has no script of its own and may load nothing; the window's bridge script fills it. */
export const MEETING_REMINDER_DOCUMENT = `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; img-src 'none'; connect-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'">
<title>Ostrel</title>
<style>${STYLE}</style>
</head>
<body>
<main id="card" hidden>
<div class="top">
<h1 id="title"></h1>
<span id="starts-in" role="status"></span>
<button type="button" id="close">×</button>
</div>
<p class="line"><span id="time"></span> <span id="provider"></span></p>
<p class="line" id="guests"></p>
<p id="rec" role="status" hidden><span class="dot"></span><span id="rec-label"></span><span id="rec-time" role="timer" aria-live="off"></span></p>
<div class="notes">
<p class="note" id="local-only"></p>
<p class="note" id="tell-guests"></p>
<p class="note" id="cannot-record"></p>
</div>
<p id="notice" role="alert"></p>
<div class="actions">
<button type="button" id="join-record" class="primary"></button>
<button type="button" id="join"></button>
<button type="button" id="record" class="primary" hidden></button>
<button type="button" id="snooze"></button>
<button type="button" id="keep" class="primary" hidden></button>
<button type="button" id="pause" hidden></button>
<button type="button" id="stop" hidden></button>
</div>
</main>
</body>
</html>
`;
