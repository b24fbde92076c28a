/*
 * Draws the sign-in window and picks the one step shown in it. A session that waits for
 * verification, needs an organization or is stopped decides the step by itself; otherwise the
 * member's own choice does, starting with the password. The chosen step and the address are held
 * above the forms, which receive them with their setters, so an address typed in one form is there
 * in the next.
 */
import { Languages } from 'lucide-react';
import { useEffect, useState } from 'react';
import { localeDescriptors } from '../../../main/contracts/desktop/locales.ts';
import { useRuntime } from '../../data/context.tsx';
import { useChooseLanguage, useTexts } from '../../i18n/context.tsx';
import { ProductMark } from '../../parts/marks.tsx';
import { Select } from '../../parts/menu.tsx';
import { useNarrow } from '../../parts/narrow.ts';
import { useAppearance } from '../../theme/appearance.tsx';
import { Landscape } from '../../theme/landscape.tsx';
import { CreateAccount, RecoverPassword, VerifyEmail } from './account-steps.tsx';
import { UseInvitation } from './invitation.tsx';
import { ChooseOrganization } from './organizations.tsx';
import { PasswordSignIn } from './password-sign-in.tsx';
import { RecordingStatus } from '../meetings/recording.tsx';
import css from './sign-in.module.css';
import type { SignInState, SignInStep } from './steps.ts';
import { Stopped } from './stopped.tsx';

/** Above the slogan, whose light letters would vanish on it. */
const MOON = { x: 1230, y: 150 };

/** The way in: the place of the palette on one side, one step at a time on the other. */
export function SignIn({ state }: { readonly state: SignInState }) {
  const { t } = useTexts();
  const { palette } = useAppearance();
  const narrow = useNarrow();
  // The disc is passed only for the dark palette in a wide window; in other cases the spread adds
  // no prop and Landscape is left to its default.
  return (
    <div className={css.screen}>
      <div className={css.panel}>
        <Landscape
          palette={palette}
          crop={narrow ? 'band' : 'panel'}
          className={css.picture}
          {...(palette === 'dark' && !narrow && { disc: MOON })}
        />
        <div className={css.drag} />
        <header className={css.words}>
          <p className={css.brand}>
            <ProductMark size={30} />
            Ostrel
          </p>
          <p className={css.slogan}>{t('signIn.slogan')}</p>
          <p>{t('signIn.sloganText')}</p>
        </header>
      </div>
      <main id="content" tabIndex={-1} className={css.side}>
        <LanguageChoice />
        <div className={css.middle}>
          <Step state={state} />
        </div>
        <RecordingStatus />
      </main>
    </div>
  );
}

/**
 * Both hooks run before the early returns, and their state lasts while a session state covers the
 * forms. Someone who signs up, then cancels the verification, finds the create form again with the
 * address still in it, though the name and password are gone with the old form.
 */
function Step({ state }: { readonly state: SignInState }) {
  const [step, setStep] = useState<SignInStep>('password');
  const [email, setEmail] = useRememberedEmail();
  if (state.kind === 'verification_required') return <VerifyEmail state={state} />;
  if (state.kind === 'organization_required') return <ChooseOrganization state={state} />;
  if (state.kind === 'suspended' || state.kind === 'unavailable') return <Stopped state={state} />;
  const shared = { email, onEmail: setEmail, onStep: setStep };
  switch (step) {
    case 'create':
      return <CreateAccount {...shared} />;
    case 'recover':
      return <RecoverPassword {...shared} />;
    case 'invitation':
      return <UseInvitation {...shared} />;
    case 'password':
      // Nothing is drawn while the address is unknown. PasswordSignIn settles its focus and
      // welcome at its first render, so mounting it early would treat a returning member as a new
      // one.
      return email === null ? null : (
        <PasswordSignIn {...shared} email={email} expired={state.kind === 'expired'} />
      );
  }
}

/** Null until it is known whether an address was remembered, so that the right field gets the focus. */
function useRememberedEmail() {
  const { desktop } = useRuntime();
  const [email, setEmail] = useState<string | null>(null);
  useEffect(() => {
    // An address already in state wins over the remembered one, even an empty one, since ?? passes
    // over null and undefined only. With neither, the result is an empty string, which ends the
    // wait.
    const take = (remembered: string | null) => setEmail((typed) => typed ?? remembered ?? '');
    // A refused answer and a rejected promise both count as nothing remembered. Without these
    // paths the address would stay null and the password step blank.
    desktop.loadAuthEmailPreference().then(
      (answer) => take(answer.ok ? answer.value : null),
      () => take(null),
    );
  }, [desktop]);
  return [email, setEmail] as const;
}

/**
 * The language names come straight from the descriptors and not through t, so they read the same
 * whichever language is set.
 */
function LanguageChoice() {
  const { t, locale } = useTexts();
  const choose = useChooseLanguage();
  return (
    <div className={css.language}>
      <Select
        label={t('signIn.language')}
        value={locale}
        look="quiet"
        options={localeDescriptors.map(({ code, label }) => ({ value: code, label }))}
        icon={<Languages size={14} strokeWidth={1.75} aria-hidden="true" />}
        onChange={choose}
      />
    </div>
  );
}
