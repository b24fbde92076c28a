/*
 * Starts the updater and returns its controller, the adapter for the product and a stop function.
 * The configuration is read first and decides whether the feed's services are loaded at all.
 * Errors reported by the controller's start become warnings, so the application goes on without a
 * working updater.
 */
import path from 'node:path';
import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import { desktopInstallerUrl, readDesktopUpdaterConfiguration } from '../updates/configuration.ts';
import { DesktopUpdaterController } from '../updates/controller.ts';
import { DesktopUpdaterProductAdapter } from '../updates/product-adapter.ts';
import type { ProductionApplicationOptions } from './options.ts';

export type Updates = Awaited<ReturnType<typeof startUpdates>>;

/** A wrong configuration fails the start; an updater that cannot start is only recorded. */
export async function startUpdates(options: ProductionApplicationOptions) {
  const { appVersion, openExternalUrl, platform, record } = options;
  const configuration = readDesktopUpdaterConfiguration(options);
  // With updates disabled the spread receives false and adds nothing, so the controller gets
  // neither a version policy nor a native updater.
  const controller = new DesktopUpdaterController({
    configuration,
    currentVersion: appVersion,
    ...(configuration.enabled && (await feedServices(configuration.feedUrl, options))),
  });
  for (const { code } of (await controller.start()).errors)
    record({ level: 'warning', component: 'updater', code });
  const installer = { url: desktopInstallerUrl(configuration, platform), open: openExternalUrl };
  return {
    controller,
    product: new DesktopUpdaterProductAdapter(controller, installer),
    // Errors are returned by shutdown, not thrown, so they are turned into an exception here for
    // the shutdown steps to collect.
    async stop(): Promise<void> {
      if ((await controller.shutdown()).errors.length > 0) throw new Error('Desktop updater cleanup failed.');
    },
  };
}

/**
 * The modules are imported on demand, so a desktop with updates disabled never loads them from
 * here.
 */
async function feedServices(feedUrl: string, options: ProductionApplicationOptions) {
  const { appVersion, environment, platform, updateInstallation, userDataPath } = options;
  const [{ PublicDesktopMinimumVersion }, { NativeDesktopUpdaterAdapter }] = await Promise.all([
    import('../updates/minimum-version.ts'),
    import('../updates/native-adapter.ts'),
  ]);
  // The running version is added last, so it replaces an attribute of the same name in the event.
  const onDiagnostic: RecordDiagnostic = (event) =>
    options.record({ ...event, attributes: { ...event.attributes, currentVersion: appVersion } });
  // An unset or empty variable gives an empty list of publishers, not a list with an empty name.
  const publisher = environment['OSTREL_UPDATE_PUBLISHER'];
  return {
    minimumVersionPolicy: new PublicDesktopMinimumVersion(
      feedUrl,
      path.join(userDataPath, 'desktop-minimum-version.json'),
    ),
    nativeUpdater: new NativeDesktopUpdaterAdapter({
      ...updateInstallation,
      platform,
      installedVersion: appVersion,
      publishers: publisher ? [publisher] : [],
      onDiagnostic,
    }),
  };
}
