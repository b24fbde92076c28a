/*
 * Checks the permissions controller and the presence monitor against fakes, without touching a
 * real system. The controller tests go through `setUp`, whose microphone state changes when the
 * fake is asked, so a later snapshot shows the answer. The presence test drives its own clock and
 * idle time, and raises power events through a map of listeners.
 */
import { expect, test, vi } from 'vitest';
import type { HostSystem, PowerEvent } from '../../../platform/ports.ts';
import { createDevicePermissionsController, supportsSystemAudio } from './device-permissions.ts';
import { PowerMonitorPresence } from './presence.ts';

/**
 * The screen status throws and the screen request rejects, so tests on macOS pass through both
 * failure paths. The version is fixed at 14.1, just below the 14.2 that macOS needs for system
 * audio.
 */
function setUp(platform: HostSystem, microphone: string) {
  const states = { microphone };
  const permissions = {
    microphone: () => states.microphone,
    screen: () => {
      throw new Error('not readable');
    },
    accessibilityTrusted: vi.fn(() => false),
    askMicrophone: vi.fn(async () => {
      states.microphone = 'granted';
      return true;
    }),
    askScreen: vi.fn(() => Promise.reject(new Error('dismissed'))),
  };
  const openAddress = vi.fn(async (_address: string) => undefined);
  const controller = createDevicePermissionsController({
    platform,
    supportsSystemAudio: supportsSystemAudio(platform, '14.1'),
    permissions,
    actions: { openAddress },
  });
  return { controller, permissions, openAddress };
}

test('macOS is asked for the microphone once, and then only its settings help', async () => {
  const { controller, permissions, openAddress } = setUp('darwin', 'not-determined');
  // Both calls still see `not-determined` and share one request in flight. The third call below
  // finds `granted` and returns a snapshot without asking.
  const [first, second] = await Promise.all([controller.requestMicrophone(), controller.requestMicrophone()]);
  expect([first.microphone, second.microphone]).toEqual(['granted', 'granted']);
  await controller.requestMicrophone();
  expect(permissions.askMicrophone).toHaveBeenCalledOnce();
  // The unreadable screen status becomes `unknown`, which is not `granted`, so the runtime asks.
  // The rejected request is swallowed and the page opens all the same.
  expect(await controller.openScreenRecordingSettings()).toEqual({
    schemaVersion: 1,
    platform: 'darwin',
    microphone: 'granted',
    systemAudio: 'unsupported',
    accessibility: 'denied',
    screenRecording: 'unknown',
  });
  expect(openAddress.mock.lastCall?.[0]).toMatch(/^x-apple.*Privacy_ScreenCapture$/);
  await expect(controller.resetAgentPermissions()).rejects.toThrow('Agent permissions are unavailable.');
});

test('Windows needs fewer permissions and has pages of its own', async () => {
  const { controller, permissions, openAddress } = setUp('win32', 'not-determined');
  expect(await controller.requestMicrophone()).toMatchObject({
    systemAudio: 'unknown',
    accessibility: 'not-needed',
    screenRecording: 'not-needed',
  });
  // The status is `not-determined` here too, but only macOS has a request to make.
  expect(permissions.askMicrophone).not.toHaveBeenCalled();
  await controller.openMicrophoneSettings();
  expect(openAddress).toHaveBeenCalledWith('ms-settings:privacy-microphone');
  await expect(controller.openScreenRecordingSettings()).rejects.toThrow('only on macOS');
});

test('after sleep somebody is there once the computer was touched or unlocked', () => {
  const listeners = new Map<PowerEvent, () => void>();
  let now = 0;
  let idle = 0;
  const presence = new PowerMonitorPresence(
    {
      on: (event, listener) => (listeners.set(event, listener), () => void listeners.delete(event)),
      idleSeconds: () => idle,
    },
    () => now * 1000,
  );
  const heard: string[] = [];
  presence.subscribe((change) => heard.push(change));
  const raise = (event: PowerEvent) => listeners.get(event)?.();
  expect(presence.present()).toBe(true);
  raise('suspend');
  expect(presence.present()).toBe(false);
  now = 100;
  raise('resume');
  now = 110;
  // The computer woke again by itself; the first wake still counts.
  raise('resume');
  // Awake since 100, now 110: 10 seconds. Idle 10 + 1 exceeds 10, so the last input may date from
  // before the wake.
  idle = 10;
  expect(presence.present()).toBe(false);
  // 8 + 1 is within the 10 seconds, so input came after the wake. Counted from the second wake, it
  // would be 0 seconds and still nobody.
  idle = 8;
  expect(presence.present()).toBe(true);
  // Once somebody was seen, idle time no longer matters until the next suspend.
  idle = 1000;
  expect(presence.present()).toBe(true);
  raise('suspend');
  raise('unlock-screen');
  expect(presence.present()).toBe(true);
  // Unlocking is reported as `resume`, hence the last entry.
  expect(heard).toEqual(['suspend', 'resume', 'resume', 'suspend', 'resume']);
  presence.dispose();
  expect(listeners.size).toBe(0);
});
