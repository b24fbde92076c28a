import type { IpcResult } from '../../../main/contracts/ipc/envelope.ts';
import { folderRefusalOf } from '../../../main/contracts/product-api/projects/refusals.ts';
import type { ProductResult } from '../../../main/contracts/product/result.ts';
import { settle, type Outcome } from '../../data/outcome.ts';
import type { Translate } from '../../i18n/texts.ts';
import { projectFaultText } from './commands.ts';

/** `refusal` is null exactly when it was done. */
export type FolderOutcome<Value> = Outcome<Value> & { readonly refusal: string | null };

/** Settles a call that touches a project's folder, and says in the member's language why it was refused. */
export async function settleFolderCall<Value>(
  t: Translate,
  reply: Promise<IpcResult<ProductResult<Value>>>,
): Promise<FolderOutcome<Value>> {
  const outcome = await settle(reply);
  if (outcome.ok || outcome.fault === 'saved') return { ...outcome, refusal: null };
  const answer = await reply.catch(() => null);
  const known = answer?.ok && !answer.value.ok ? folderRefusalOf(answer.value.message) : undefined;
  if (known) return { ...outcome, refusal: t(`files.refusals.${known}`) };
  const { fault } = outcome;
  if (fault === 'workspace_unavailable') return { ...outcome, refusal: t('files.refusals.unusable') };
  // The general sentence for that fault is about managers.
  return { ...outcome, refusal: projectFaultText(t, fault === 'failed_precondition' ? 'unknown' : fault) };
}
