/*
 * Answers for the device's capabilities, runtime health, updater and settings. Runtime and updater
 * calls are passed on to the sources given in the options, with loads and actions wrapped in the
 * context's run so that callers get a product result. Settings are handled here: they are read and
 * written in the active member's organization scope, and a successful save is then announced to
 * the listeners. Capabilities and settings need an active member, while the runtime and updater
 * paths do not ask for one here.
 */
import type { ProductResult } from '../../contracts/product/result.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import type { DeviceSettingsView } from '../../contracts/product-api/settings/device-settings.ts';
import type { ProductUiCapabilities } from '../../contracts/product-api/system/capabilities.ts';
import type { RuntimeHealth } from '../../contracts/product-api/system/runtime-health.ts';
import type { UpdaterView } from '../../contracts/product-api/system/updater.ts';
import type { CloudProductContext } from '../context/context.ts';
import { organizationRecord } from '../../local-data/device-records.ts';
import { DeviceStateDecodeError } from '../../local-data/device-state.ts';
import { defaultSettings, settingsCodec, substituteSettings } from './settings-codec.ts';

export interface RuntimeHealthSource {
  load(): RuntimeHealth;
  subscribe(listener: Listener<RuntimeHealth>): () => void;
}

export interface ProductUpdater {
  /** With `prepareUpdate` it looks for an update and fetches it first. */
  load(prepareUpdate: boolean): Promise<UpdaterView>;
  install(): Promise<null>;
  openInstaller(): Promise<null>;
  subscribe(listener: Listener<UpdaterView>): () => void;
}

interface DeviceRuntimeOptions {
  readonly context: CloudProductContext;
  readonly runtime: RuntimeHealthSource;
  readonly updater: ProductUpdater;
}

/** What concerns this device and the member's settings on it. */
export class CloudDeviceRuntimeService {
  readonly #options: DeviceRuntimeOptions;
  /**
   * The set belongs to this instance, so listeners hear of saves made through it and not of those
   * made through another one.
   */
  readonly #settingsListeners = new ListenerSet<DeviceSettingsView>();

  constructor(options: DeviceRuntimeOptions) {
    this.#options = options;
  }

  loadCapabilities(): Promise<ProductResult<ProductUiCapabilities>> {
    const { context } = this.#options;
    return context.run(async () => {
      // The result is dropped. The call is awaited so that the fixed answer below is given only
      // once an active member has been found.
      await context.active();
      return {
        taskCreate: true,
        workflowCreate: true,
        settingsSave: true,
        autonomousAgentExecution: { available: true, policyPermitted: true },
        libraryCreate: { skill: true, task_template: true, workflow_template: true },
        libraryImportSkill: true,
        localVoiceInput: { available: true, policyPermitted: true },
      };
    });
  }

  loadRuntime(): Promise<ProductResult<RuntimeHealth>> {
    const { context, runtime } = this.#options;
    // The source answers synchronously. The async function turns an error it throws into a
    // rejection inside run.
    return context.run(async () => runtime.load());
  }

  subscribeRuntime(listener: Listener<RuntimeHealth>): () => void {
    return this.#options.runtime.subscribe(listener);
  }

  /**
   * Without an argument the updater is asked for its view alone, so looking for an update has to
   * be requested explicitly.
   */
  loadUpdater(prepareUpdate = false): Promise<ProductResult<UpdaterView>> {
    return this.#withUpdater((updater) => updater.load(prepareUpdate));
  }

  installUpdate(): Promise<ProductResult<null>> {
    return this.#withUpdater((updater) => updater.install());
  }

  openUpdateInstaller(): Promise<ProductResult<null>> {
    return this.#withUpdater((updater) => updater.openInstaller());
  }

  subscribeUpdater(listener: Listener<UpdaterView>): () => void {
    return this.#options.updater.subscribe(listener);
  }

  loadSettings(): Promise<ProductResult<DeviceSettingsView>> {
    const { context } = this.#options;
    return context.run(async () => {
      const { scope } = await context.active();
      try {
        // No saved record leads to the defaults, whereas a record that exists but cannot be
        // decoded goes to the catch below and gives the substitute settings. The two cases are
        // kept apart.
        return context.deviceState(scope).get(savedSettings(scope))?.value ?? defaultSettings();
      } catch (error) {
        // Only a decoding failure is answered with substitutes. Other errors, such as one from the
        // repository itself, go on to run, so they are not mistaken for unreadable settings.
        if (!(error instanceof DeviceStateDecodeError)) throw error;
        // A later version may have saved them. Only settings that load can be changed.
        return substituteSettings();
      }
    });
  }

  async saveSettings(settings: DeviceSettingsView): Promise<ProductResult<DeviceSettingsView>> {
    const { context } = this.#options;
    const result = await context.run(async () => {
      const { scope } = await context.active();
      const updatedAt = context.now();
      context.deviceState(scope).set({ ...savedSettings(scope), value: settings, updatedAt });
      return settings;
    });
    // Listeners are told after run has succeeded, so they do not hear of settings whose write
    // failed. They get the same value that the caller receives.
    if (result.ok) this.#settingsListeners.notify(result.value);
    return result;
  }

  subscribeSettings(listener: Listener<DeviceSettingsView>): () => void {
    return this.#settingsListeners.add(listener);
  }

  /**
   * The shared path for the three updater calls: it hands over the updater and leaves the handling
   * of failures to run.
   */
  async #withUpdater<Value>(
    operation: (updater: ProductUpdater) => Promise<Value>,
  ): Promise<ProductResult<Value>> {
    const { context, updater } = this.#options;
    return context.run(() => operation(updater));
  }
}

/**
 * Loading and saving both take their address from here. Changing the namespace or key would make
 * settings already saved look absent, and loading would return the defaults.
 */
function savedSettings(scope: LocalDataScope) {
  return organizationRecord(scope, 'desktop-product', 'settings-v1', settingsCodec);
}
