/*
 * Offers the member further steps while a plan's sign-in is pending. The plan's auth state decides
 * which: a form to send a code, or a button next to an optional device code, or nothing when there
 * is no authorization page. Both ways report to the runtime through the plan request, whose answer
 * decides whether a failure text appears.
 */
import { useEffect, useEffectEvent, useState, type FormEvent } from 'react';
import { parsePlanAuthCode } from '../../../main/contracts/ipc/plan-providers.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { CopyButton } from '../../parts/copy-button.tsx';
import { Refusal } from '../../parts/dialog.tsx';
import { TextField } from '../../parts/field.tsx';
import { usePlanRequest, type Plan } from './plan-view.ts';
import css from './plans.module.css';

interface SignInGuideProps {
  readonly plan: Plan;
  /** The sign-in ends by itself, and takes the guide's controls with it. */
  readonly onFocusLost: () => void;
}

/** The ways on when the browser alone does not finish a sign-in. */
export function SignInGuide({ plan: { id, auth }, onFocusLost }: SignInGuideProps) {
  const { t } = useTexts();
  const request = usePlanRequest();
  const [notOpened, setNotOpened] = useState(false);
  // Runs at unmount, when a focused control has already left the page and focus has dropped to the
  // body or the dialog. Focus that rests on another element is left alone, so the member is not
  // pulled away from it.
  const leave = useEffectEvent(() => {
    if (document.activeElement === document.body || document.activeElement?.role === 'dialog') onFocusLost();
  });
  useEffect(() => () => leave(), []);
  // This comes first, so a plan that accepts a code gets the form even if it also has an
  // authorization page.
  if (auth.acceptsCode) return <CodeForm id={id} />;
  if (auth.authorizationUrl === null) return null;
  // One word serves both as the request and as the key of the button's label.
  const action = id === 'codex' ? 'open-sign-in-page' : 'use-code';
  return (
    <>
      <div className={css.guide}>
        {auth.deviceCode !== null && (
          <span className={css.device}>
            {t('plans.code.device')} <code>{auth.deviceCode}</code>
            <CopyButton text={auth.deviceCode} />
          </span>
        )}
        <Button small onClick={() => void request({ action, id }).then((opened) => setNotOpened(!opened))}>
          {t(`plans.actions.${action}`)}
        </Button>
      </div>
      <Refusal text={notOpened ? t('plans.failures.browser') : null} />
    </>
  );
}

function CodeForm({ id }: Pick<Plan, 'id'>) {
  const { t } = useTexts();
  const request = usePlanRequest();
  const [code, setCode] = useState('');
  const [fault, setFault] = useState<string | null>(null);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // The parser sits inside the try: text it throws on is never sent, and shows as invalid. A
    // code that was sent but not accepted shows as refused. Either way the typed text stays in the
    // field to be corrected.
    try {
      const sent = await request({ action: 'submit-code', id, code: parsePlanAuthCode(code) });
      setFault(sent ? null : t('plans.failures.refused'));
    } catch {
      setFault(t('plans.code.invalid'));
    }
  };
  return (
    <form className={css.code} onSubmit={(event) => void submit(event)}>
      <TextField
        autoFocus
        label={t('plans.code.label')}
        autoComplete="off"
        spellCheck={false}
        value={code}
        fault={fault}
        onChange={(event) => setCode(event.target.value)}
      />
      <Button type="submit" small>
        {t('plans.code.send')}
      </Button>
    </form>
  );
}
