import type { ProtocolSession } from '../chromium/protocol.ts';
import type { PageScripts } from '../page-scripts.ts';
import type { PageSettings } from '../ports.ts';

/**
 * Puts the bridge into every document that the page will ever show. The scripts run in this order, before any script of
 * the page: the bridge's half, the page's half, then the window's own bridge script. Resolves once they are in force: true
 * when the page had a document before this began, which then has none of them.
 */
export async function installPageScripts(
  session: ProtocolSession,
  scripts: PageScripts,
  settings: PageSettings,
  worldName: string,
): Promise<boolean> {
  const handshake = crypto.randomUUID();
  const { developerTools, bridgeArguments, bridgeScript } = settings;
  const withSettings = (script: string, values: object) =>
    `((settings) => {\n${script}\n})(${JSON.stringify(values)});`;
  const add = (source: string, world?: string) =>
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source,
      ...(world !== undefined && { worldName: world }),
    });

  session.post('Page.enable');
  session.post('Runtime.enable');
  session.post('Inspector.enable');
  const [{ frameTree }] = await Promise.all([
    session.send('Page.getFrameTree'),
    add(
      withSettings(scripts.bootstrap, { handshake, developerTools, arguments: bridgeArguments }),
      worldName,
    ),
    add(withSettings(scripts.shim, { handshake })),
    // Frames inside the page have no bridge to offer it.
    add(bridgeScript && `if (globalThis.bridge) {\n${bridgeScript}\n}`, worldName),
  ]);
  return frameTree.frame.url !== '';
}
