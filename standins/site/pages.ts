/*
 * Holds the fixed pages of the practice shop as finished HTML strings. One function wraps a title
 * and content in the shared style and navigation, and it runs for every fixed page once, when the
 * module loads. The site looks a page up by its path, and calls the same function for the pages
 * that it makes per request, such as receipts and errors.
 */
import { html, type Html } from '../backend/sign-in/pages/html.ts';

/**
 * The order of rules counts: the later gap of 16px for forms overrides the 4px that they share
 * with labels. No rule sets the display of a div, and so the tasting menu stays shut while it has
 * its "hidden" attribute.
 */
const STYLE = html`<style>
  body {
    margin: 0;
    font:
      15px/1.5 system-ui,
      sans-serif;
    color: #1c2430;
  }
  nav {
    display: flex;
    flex-wrap: wrap;
    gap: 8px 24px;
    padding: 16px 28px;
    background: #12304f;
    color: #fff;
  }
  nav a {
    color: inherit;
  }
  main {
    max-width: 720px;
    padding: 8px 28px 28px;
  }
  form,
  label {
    display: grid;
    gap: 4px;
    justify-items: start;
  }
  form {
    gap: 16px;
  }
  input,
  select,
  button {
    padding: 6px 10px;
    font: inherit;
  }
</style>`;

/**
 * Returns plain text, ready to be sent as a response body. The navigation also links to
 * "/account", which has no entry among the fixed pages, because its answer depends on the request.
 */
export function page(title: string, content: Html): string {
  return html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <title>${title}</title>
      ${STYLE}
      <nav>
        <strong>Practice Shop</strong> <a href="/">Home</a> <a href="/order">Order</a>
        <a href="/tasting">Tasting</a> <a href="/account">Account</a> <a href="/live">Live prices</a>
      </nav>
      <main>
        <h1>${title}</h1>
        ${content}
      </main>
    </html>`.text;
}

/** 2,000 characters, whose last words tell whether somebody has read to the end. */
const TASTING_RULES = `${'Cups are rinsed between two samples, and nobody names a coffee before all have written. '
  .repeat(23)
  .slice(0, 1_970)
  .trimEnd()} The last word is “crema”.`;

/**
 * The keys are whole paths with their leading slash, and a path without an entry gives undefined,
 * which the site answers with 404. The inline scripts reach elements through their ids as global
 * names (quote, menu, room, price), so an id and its script must change together. The forms name
 * no action, so they post to the address of their own page. The live page shows "Connecting" until
 * the first message of its WebSocket replaces it.
 */
export const PAGES: Readonly<Record<string, string>> = {
  '/': page(
    'Green coffee',
    html`<p>A small web site on this computer, for trying out the browser.</p>
      <ul>
        <li><a href="/prices.csv">Price list</a></li>
        <li><a href="/export" target="_blank">Order history</a></li>
        <li><a href="/terms" target="_blank">Terms in a new window</a></li>
        <li><a href="/redirect?times=3&to=/terms">Terms, after three redirects</a></li>
        <li><a href="/slow">A slow page</a></li>
      </ul>
      <button id="quote">Make a quote</button>
      <button onclick="this.textContent = confirm('Empty the basket?') ? 'Emptied' : 'Kept'">
        Empty basket
      </button>
      <script>
        quote.onclick = () => {
          const href = URL.createObjectURL(new Blob(['10 bags of Huila: 4,200']));
          Object.assign(document.createElement('a'), { href, download: 'quote.txt' }).click();
          URL.revokeObjectURL(href);
        };
      </script>`,
  ),
  '/terms': page('Terms', html`<p>Bags are paid within 30 days.</p>`),
  '/order': page(
    'Order',
    html`<form method="post" enctype="multipart/form-data">
      <label>Name <input name="name" size="40" /></label>
      <label>
        Origin
        <select name="origin">
          <option>Huila</option>
          <option>Sidama</option>
          <option>Tarrazú</option>
        </select>
      </label>
      <label>Delivery <input name="delivery" type="date" /></label>
      <label>Attachment <input name="attachment" type="file" /></label>
      <button>Send order</button>
    </form>`,
  ),
  // As on many sites, the menu opens on press, and the form is another site's.
  '/tasting': page(
    'Tasting',
    html`<button aria-haspopup="menu" onpointerdown="menu.hidden = false">Rooms</button>
      <div id="menu" role="menu" hidden>
        <button role="menuitem" onclick="room.value = this.textContent">Cellar</button>
      </div>
      <output id="room">No room</output>
      <h2>Before you come</h2>
      <p>${TASTING_RULES}</p>
      <h2>Book a place</h2>
      <iframe src="http://booking.test/booking" title="Booking" width="640" height="320"></iframe>
      <h2>After the tasting</h2>
      <p>Beans can be taken home.</p>`,
  ),
  '/booking': page(
    'Booking',
    html`<form method="post" enctype="multipart/form-data">
      <label>Name <input name="name" /></label>
      <label>Day <input name="day" type="date" /></label>
      <label>Guests <input name="guests" type="range" min="1" max="12" value="2" /></label>
      <label>Fee <input name="fee" value="20" readonly /></label>
      <button>Book</button>
    </form>`,
  ),
  '/live': page(
    'Live prices',
    html`<output id="price">Connecting</output>
      <script>
        new WebSocket('ws://' + location.host + '/live').onmessage = ({ data }) => (price.value = data);
      </script>`,
  ),
};
