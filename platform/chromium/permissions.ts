/*
 * Turns down a fixed list of browser permissions with one protocol command for each name, in one
 * browser context if the scope names it.
 */
import type { ProtocolSession } from './protocol.ts';

/**
 * Split at single spaces into one flat list, so a name may not run across two strings.
 */
const PERMISSIONS = [
  'accelerometer background-fetch background-sync camera captured-surface-control clipboard-read',
  'clipboard-write display-capture geolocation idle-detection keyboard-lock local-fonts',
  'local-network-access microphone midi nfc notifications payment-handler periodic-background-sync',
  'persistent-storage pointer-lock screen-wake-lock speaker-selection storage-access',
  'top-level-storage-access web-app-installation window-management',
].flatMap((names) => names.split(' '));

/** Refuses everything from the start, so that the browser never asks the member by itself. */
export function denyPermissions(
  protocol: ProtocolSession,
  scope: { readonly browserContextId?: string } = {},
): void {
  for (const name of PERMISSIONS) {
    // Nothing waits for the answers, and `post` drops errors: a name that the browser rejects does
    // not hold up the others.
    protocol.post('Browser.setPermission', { ...scope, permission: { name }, setting: 'denied' });
  }
}
