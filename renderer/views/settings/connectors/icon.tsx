/*
 * Shows a connector's favicon, or a drawn icon if there is no address or the picture fails to
 * load.
 */
import { Laptop, Plug } from 'lucide-react';
import { useState } from 'react';
import { cachedFaviconUrl } from '../../../../main/contracts/links/favicon.ts';
import css from './connectors.module.css';

export function ConnectorIcon({
  url,
  local,
}: {
  readonly url?: string | null | undefined;
  readonly local?: boolean;
}) {
  // Holds the address that failed, not a flag, so another `url` gets its own try without a reset.
  const [broken, setBroken] = useState<string | null>(null);
  const Icon = local ? Laptop : Plug;
  return (
    <span className={css.icon}>
      {url && url !== broken ? (
        <img src={cachedFaviconUrl(url)} alt="" width={18} height={18} onError={() => setBroken(url)} />
      ) : (
        <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      )}
    </span>
  );
}
