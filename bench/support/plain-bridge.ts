import type { ViewPage } from '../../platform/windows/page.ts';
import type { Page } from '../../platform/ports.ts';

/** The way that the bridge takes, between the page's world, one of its own and this process, and nothing else. */
const OWN_WORLD = `addEventListener('plain', ({ relatedTarget: node }) => {
  node.addEventListener('ask', ({ detail }) => plainSend(detail));
  globalThis.plainReceive = (detail) => node.dispatchEvent(new CustomEvent('answer', { detail }));
}, { once: true });`;
const PAGE_WORLD = `{
  const node = document.createElement('i');
  let settle;
  node.addEventListener('answer', ({ detail }) => settle(detail));
  dispatchEvent(new MouseEvent('plain', { relatedTarget: node }));
  globalThis.plainAsk = (detail) => new Promise((resolve) => {
    settle = resolve;
    node.dispatchEvent(new CustomEvent('ask', { detail }));
  });
}`;

/** Gives every document that the page shows from now on a function "plainAsk", for one question at a time. */
export function addPlainBridge(page: Page, answer: (text: string) => string): void {
  const { session } = (page as ViewPage).target!;
  const worldName = 'plain';
  session.post('Runtime.addBinding', { name: 'plainSend', executionContextName: worldName });
  session.post('Page.addScriptToEvaluateOnNewDocument', { source: OWN_WORLD, worldName });
  session.post('Page.addScriptToEvaluateOnNewDocument', { source: PAGE_WORLD });
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== 'plainSend') return;
    session.post('Runtime.evaluate', {
      expression: `plainReceive(${JSON.stringify(answer(payload))})`,
      contextId: executionContextId,
    });
  });
}
