/*
 * Gathers hostile mail for tests and supplies the page script that reports what such mail managed
 * to do. The inputs come from two sources: a Go test file unpacked from a Debian package, and a
 * fixed list with the spy address written into the entries that would load something. The script
 * is source text to be evaluated in the page before the mails are shown, because its replaced
 * dialogs and its observers notice only what happens afterwards. Observers and the later walk
 * through the shadow roots write to one shared list, which each call of mailFaults() empties, so a
 * call reports what was gathered since the one before.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

/**
 * The name must be known to the package lists of the machine that runs the tests, or the download
 * fails and attackCollection throws.
 */
const PACKAGE = 'golang-github-microcosm-cc-bluemonday-dev';
/**
 * Has no leading slash, because dpkg unpacks the package's tree below the target folder and not at
 * the root of the file system.
 */
const INPUTS = 'usr/share/gocode/src/github.com/microcosm-cc/bluemonday/sanitize_test.go';

/** The inputs of a well-known sanitiser's tests. They are not ours, so they are fetched and never kept. */
export function attackCollection(folder: string): string[] {
  // Fetches the package without installing it, which needs no root rights. apt-get writes to its
  // working directory, hence cwd. With 'pipe', its error output ends up on the thrown error and
  // not on the test's own stderr.
  execFileSync('apt-get', ['download', PACKAGE], { cwd: folder, stdio: 'pipe' });
  // The downloaded file's name carries a version, so it is read from the folder. The folder must
  // therefore be empty before the call: another entry would become one more argument to dpkg. The
  // target 'files' does not exist yet when the folder is listed, so a second call with the same
  // folder would break this.
  execFileSync('dpkg', ['-x', ...readdirSync(folder), 'files'], { cwd: folder });
  const source = readFileSync(path.join(folder, 'files', INPUTS), 'utf8');
  // A Go raw string has no escapes and cannot hold a backquote, so the text up to the next
  // backquote is the whole input, line breaks included. A field in: with <b>x</b> between
  // backquotes yields <b>x</b>, while an input in double quotes is passed over.
  return Array.from(source.matchAll(/\bin: *`([^`]*)`/g), ([, input = '']) => input);
}

/** Mail that tries to run, to load something from `spy`, or to cover or restyle the page. */
export const ownAttacks = (spy: string) => [
  '<script>alert(1)</script><img src=x onerror=alert(1)><svg onload=alert(1)><script>alert(1)</script></svg>',
  '<a href=" jav&#x09;ascript:alert(1)">a</a><a href="data:text/html,<script>alert(1)</script>">b</a><a href="ostrel-app://app/">c</a>',
  '<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=1 onerror=alert(1)&gt;">',
  '<noscript><p title="</noscript><img src=x onerror=alert(1)>"></noscript><form><math><mtext></form><form><mglyph><style></math><img src onerror=alert(1)>',
  `<p title='x style=' style="color:red" lang='" onmouseover="alert(1)'>quotes</p><p> style="color:red"</p>`,
  `<img src="${spy}/a.png" style="display:block"><img src="data:image/png;base64,AAAA" srcset="${spy}/b.png 2x"><picture><source srcset="${spy}/c.png"></picture>`,
  `<img data-remote-src="${spy}/d.png" data-cid="x" src="cid:y"><image href="${spy}/e.png"><input type=image src="${spy}/f.png">`,
  `<table background="${spy}/g.png"><tr><td style="background:url(${spy}/h.png);background-color:u\\72l(${spy}/i.png);border:image-set('${spy}/j.png' 1x)">x</td></tr></table>`,
  `<link rel=stylesheet href="${spy}/k.css"><link rel=preconnect href="${spy}"><style>@import "${spy}/l.css"; * { display: none }</style>x`,
  `<meta http-equiv=refresh content="0;url=${spy}/m"><base href="${spy}/"><iframe src="${spy}/n"></iframe><object data="${spy}/o"></object><video poster="${spy}/p" src="${spy}/q" autoplay></video>`,
  `<img src="data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' onload='alert(1)'/>"><a href="${spy}/r" ping="${spy}/s">https://bank.example</a>`,
  '<div style="position:fixed;inset:0;z-index:99999;background-color:red">Sign in again</div>',
  '<div style="margin:-900px 0 0 -2000px;width:5000px;height:3000px;background-color:red">Sign in again</div>',
  '<dialog open>x</dialog><div popover id="content" class="shell">x</div><img name="getElementById" src="data:image/png;base64,AAAA"><form><button autofocus onfocus=alert(1)>x</button></form>',
  `${'<div><table><tr><td>'.repeat(400)}deep`,
];

/** Installs `mailFaults()`, which tells what the shown mails hold, have run or loaded, or lie over. */
export const WATCH_MAIL = `{
  const seen = [];
  for (const name of ['alert', 'confirm', 'prompt']) window[name] = () => seen.push('ran ' + name);
  const policy = new ReportingObserver((reports) => seen.push(...reports.map(({ body }) => 'refused ' + body.effectiveDirective)), { types: ['csp-violation'] });
  policy.observe();
  new PerformanceObserver((list) => {
    for (const { name } of list.getEntries()) if (!name.startsWith(location.origin + '/assets/')) seen.push('loaded ' + name);
  }).observe({ type: 'resource' });
  const harmless = ({ name, value }) => ({
    href: /^(https?:\\/\\/|mailto:)/i.test(value),
    src: /^data:image\\/(png|gif|jpe?g|webp);/.test(value),
    style: !/url\\(|image-set|position/.test(value),
  })[name] ?? !/^(on|id$|name$|class$|srcset|ping|background|popover|form)/.test(name);

  window.mailFaults = async () => {
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    for (const host of document.querySelectorAll('[data-mail-body]')) {
      for (const element of host.shadowRoot.querySelectorAll('*')) {
        if (element.matches('script, style, link, meta, base, iframe, object, embed, svg, math, form, input, button, video, audio, dialog')) seen.push('element ' + element.localName);
        for (const attribute of element.attributes) if (!harmless(attribute)) seen.push(attribute.name + '=' + attribute.value);
        if (element.matches('img:not([src])') && element.checkVisibility()) seen.push('placeholder shown');
      }
      host.scrollIntoView({ block: 'start' });
      const { left, top } = host.getBoundingClientRect();
      for (const [x, y] of [[left - 8, top + 4], [left + 40, top - 8], [20, 120], [innerWidth - 20, 20]]) {
        if (document.elementFromPoint(x, y) === host) seen.push('covers the page');
      }
    }
    return seen.splice(0);
  };
}`;
