// The ways to a session, and the backend's authentication service behind them.
export { AuthRepository, type SignUpInput } from './auth/auth-repository.ts';
export {
  BrowserAuthorizedDesktopSignIn,
  BrowserAuthorizedDesktopSignInError,
  type BrowserSignInPresentation,
} from './auth/browser-sign-in.ts';
export type { AuthPort, AuthUser, CloudAuthSession, InteractiveSignInPort } from './auth/cloud-session.ts';
export { DevelopmentPasswordSignInPort } from './auth/development-sign-in.ts';
export { invitationOnboardingPort, type InvitationOnboardingPort } from './auth/invitation-onboarding.ts';
export { parseSignupCallback, SignupVerification } from './auth/signup-verification.ts';
