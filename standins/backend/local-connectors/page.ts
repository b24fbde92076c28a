/*
 * Answers one path with a list of the local connectors and, for a POST from that list, activates
 * the chosen draft. Both take their state from the mcp_servers rows, so the redirect after a POST
 * shows the result of the activation.
 */
import { SERVICE_ADDRESSES } from '../../services/addresses.ts';
import { type Call, formBody, type Reply } from '../http/calls.ts';
import { html, page } from '../sign-in/pages/html.ts';
import { plainPage } from '../sign-in/pages/layout.ts';
import type { RowStore } from '../store/rows.ts';
import { activateDraft } from './servers.ts';

export const LOCAL_CONNECTORS_PATH = '/connectors';

/** Stands in for the web application's page where an administrator activates a proposed connector. */
export function localConnectorsPage(store: RowStore, servicePassword: string, call: Call): Reply {
  if (call.method === 'POST') {
    const server = store.find('mcp_servers', formBody(call).get('activate') ?? '');
    // activateDraft clears draft_revision, so a second press from an old page finds no draft and
    // changes nothing. The transaction keeps the policy change and the row change together: if one
    // fails, neither stays.
    if (server?.draft_revision) store.database.transaction(() => activateDraft(store, server));
    // A 303 makes the browser fetch the list with GET, so reloading the page does not send the
    // form again.
    return { status: 303, headers: { location: LOCAL_CONNECTORS_PATH } };
  }
  const servers = store.list('mcp_servers', { execution_location: 'local' });
  const entries = servers.map(
    ({ id, display_name: name, draft_revision: draft }) =>
      html`<li>
        <strong>${name}</strong>
        ${
          draft === null
            ? html`<span class="quiet">Active</span>`
            : html`<form method="post">
                <button name="activate" value="${id}">Activate for all members</button>
              </form>`
        }
      </li>`,
  );
  return page(
    plainPage(
      'Connectors on members’ computers',
      html`${servers.length === 0 && html`<p class="quiet">None has been proposed yet.</p>`}
        <ul class="messages">
          ${entries}
        </ul>
        <h2>Practice services</h2>
        <p>Only Ostrel reaches these addresses. Any user name passes, with this password, token or key:</p>
        <p><code>${servicePassword}</code></p>
        <ul>
          <li>OData 4: ${SERVICE_ADDRESSES.odata4}</li>
          <li>OData 2: ${SERVICE_ADDRESSES.odata2}</li>
          <li>MCP: ${SERVICE_ADDRESSES.mcp}</li>
        </ul>`,
    ),
  );
}
