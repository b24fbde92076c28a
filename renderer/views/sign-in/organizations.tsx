/*
 * Lets a signed-in member without an open organization choose one, accept an invitation or create
 * a new one. The id in opening ties the list together: it names the title, marks the busy row,
 * holds off a second choice and pauses the periodic reload. Choosing and joining both run through
 * open, which differs only in the command it carries out. Creating replaces the list with a form
 * of its own until the member goes back.
 */
import { Building2, ChevronRight, Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { CACHED_FAVICON_PREFIX, normalizeCompanyDomain } from '../../../main/contracts/links/favicon.ts';
import { normalizeCompanyWebsite } from '../../../main/contracts/product/company-website.ts';
import { useAccountAccess } from '../../app/account.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { TextField } from '../../parts/field.tsx';
import { Spinner } from '../../parts/spinner.tsx';
import { useSignInCommands } from './commands.ts';
import { AuthForm } from './form.tsx';
import css from './sign-in.module.css';
import type { SignInState } from './steps.ts';

/** The runtime asks the cloud at most this often. */
const RELOAD_MS = 10_000;

/** An administrator may let the member in, or invite them, while they look at the list. */
function useFreshList(isShown: boolean): void {
  const { reload } = useAccountAccess();
  useEffect(() => {
    // With no timer or listener set there is nothing to clean up. When isShown turns false, the
    // cleanup of the run before has already removed both.
    if (!isShown) return undefined;
    // Ticks are skipped while the window lacks the focus. The focus event makes up for them with a
    // reload as soon as the member returns, instead of up to ten seconds later.
    const look = () => {
      if (document.hasFocus()) void reload();
    };
    const timer = setInterval(look, RELOAD_MS);
    window.addEventListener('focus', look);
    return () => {
      clearInterval(timer);
      window.removeEventListener('focus', look);
    };
  }, [isShown, reload]);
}

export function ChooseOrganization({
  state,
}: {
  readonly state: Extract<SignInState, { kind: 'organization_required' }>;
}) {
  const { t } = useTexts();
  const commands = useSignInCommands();
  const [creating, setCreating] = useState(false);
  const [fault, setFault] = useState<string | null>(null);
  /** The organization or invitation that is being opened. */
  const [opening, setOpening] = useState<string | null>(null);
  const { organizations, pendingInvitations = [] } = state;
  // Looks in both lists, since opening may hold the id of either kind. With nothing being opened,
  // or an id that a reload has dropped from the lists, the name is undefined and the ordinary
  // title stands.
  const openingName =
    organizations.find(({ id }) => id === opening)?.name ??
    pendingInvitations.find(({ id }) => id === opening)?.organizationName;
  // Has to stay above the return for creating, because React needs the same hooks in the same
  // order on every render. The list is not refreshed while it is hidden or an entry is being
  // opened.
  useFreshList(!creating && opening === null);
  if (creating) return <CreateOrganization onBack={() => setCreating(false)} />;
  // Runs one choice at a time: a press on any row is dropped while another is being opened. The
  // old fault is cleared first, so it does not stand beside the spinner, and opening is released
  // after the answer so that a refused choice can be tried again.
  const open = async (id: string, carryOut: () => Promise<string | null>) => {
    if (opening !== null) return;
    setOpening(id);
    setFault(null);
    setFault(await carryOut());
    setOpening(null);
  };
  const enter = (id: string) => open(id, () => commands.selectOrganization(id));
  // An invitation is accepted through the onboarding command, whose result is cut down here to the
  // null or sentence that open expects.
  const join = (id: string) =>
    open(id, async () => {
      const result = await commands.onboard({ action: 'accept', invitationId: id });
      return result.ok ? null : result.text;
    });
  // One control takes the focus at the start: the first organization, else the first invitation,
  // else the button for a new one. With no organizations and two invitations, length plus index is
  // 0 for the first and 1 for the second, so only the first Join button gets it.
  return (
    <AuthForm
      title={
        openingName === undefined
          ? t('signIn.organizationsTitle')
          : t('shell.openingOrganization', { name: openingName })
      }
      text={t(organizations.length > 0 ? 'signIn.organizationsText' : 'signIn.noOrganization')}
      fault={fault}
      backLabel={t('signIn.otherAccount')}
      onBack={() => void commands.signOut()}
    >
      {organizations.length + pendingInvitations.length > 0 && (
        <ul className={css.rows}>
          {organizations.map(({ id, name, role, websiteDomain, creatorEmailDomain }, index) => (
            <li key={id}>
              <button
                type="button"
                autoFocus={index === 0}
                className={css.organization}
                aria-busy={opening === id || undefined}
                onClick={() => void enter(id)}
              >
                <OrganizationIcon domain={websiteDomain || creatorEmailDomain} />
                <span>
                  <strong>{name}</strong>
                  {role && <small>{t(`signIn.roles.${role}`)}</small>}
                </span>
                {opening === id ? (
                  <Spinner />
                ) : (
                  <ChevronRight size={16} strokeWidth={1.75} aria-hidden="true" />
                )}
              </button>
            </li>
          ))}
          {pendingInvitations.map(({ id, organizationName, websiteDomain, creatorEmailDomain }, index) => (
            <li key={id} className={css.organization}>
              <OrganizationIcon domain={websiteDomain || creatorEmailDomain} />
              <span>
                <strong>{organizationName}</strong>
                <small>{t('signIn.invitesYou')}</small>
              </span>
              <Button
                look="filled"
                autoFocus={organizations.length + index === 0}
                working={opening === id}
                onClick={() => void join(id)}
              >
                {t('signIn.join')}
              </Button>
            </li>
          ))}
        </ul>
      )}
      <Button
        className={css.wide}
        autoFocus={organizations.length + pendingInvitations.length === 0}
        onClick={() => setCreating(true)}
      >
        <Plus size={16} strokeWidth={1.75} aria-hidden="true" />
        {t('signIn.newOrganization')}
      </Button>
    </AuthForm>
  );
}

/** The icon of the organization's website, once it has loaded. */
function OrganizationIcon({ domain }: { readonly domain: string | null | undefined }) {
  // Stays false if the image fails to load, which leaves the building in its place. The image is
  // in the page but hidden until then, so the row never shows a broken picture.
  const [isLoaded, setLoaded] = useState(false);
  // A null host means that no image is requested at all and the building stays.
  const host = normalizeCompanyDomain(domain ?? '');
  return (
    <>
      {!isLoaded && <Building2 size={20} strokeWidth={1.75} aria-hidden="true" />}
      {host !== null && (
        <img
          src={CACHED_FAVICON_PREFIX + host}
          alt=""
          width={20}
          height={20}
          hidden={!isLoaded}
          onLoad={() => setLoaded(true)}
        />
      )}
    </>
  );
}

/**
 * The idempotency key is drawn once for each time this form is mounted. Submitting again after a
 * failure sends the same key, while going back and opening the form anew draws another.
 */
function CreateOrganization({ onBack }: { readonly onBack: () => void }) {
  const { t } = useTexts();
  const commands = useSignInCommands();
  const [name, setName] = useState('');
  const [website, setWebsite] = useState('');
  const [fault, setFault] = useState<string | null>(null);
  // One intent, however often it has to be sent.
  const [idempotencyKey] = useState(() => crypto.randomUUID());
  // The website is checked here before anything is sent. Its fault belongs to the field, so null
  // is returned to keep AuthForm from showing a second sentence; null does not mean here that an
  // organization was made. A website that passes clears the fault of an earlier try.
  const create = async () => {
    const websiteDomain = normalizeCompanyWebsite(website);
    setFault(websiteDomain === null ? t('signIn.organizationWebsiteFault') : null);
    return websiteDomain === null
      ? null
      : commands.createOrganization({ name, websiteDomain, idempotencyKey });
  };
  return (
    <AuthForm
      title={t('signIn.organizationTitle')}
      submit={t('signIn.organizationSubmit')}
      onSubmit={create}
      onBack={onBack}
    >
      <TextField
        large
        required
        autoFocus
        label={t('signIn.organizationName')}
        maxLength={160}
        value={name}
        onChange={(event) => setName(event.currentTarget.value)}
      />
      <TextField
        large
        required
        label={t('signIn.organizationWebsite')}
        placeholder="northfold.com"
        inputMode="url"
        fault={fault}
        value={website}
        onChange={(event) => setWebsite(event.currentTarget.value)}
      />
    </AuthForm>
  );
}
