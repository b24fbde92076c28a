import path from 'node:path';
import type { TrayEntry, TrayItem, TrayPort } from '../../../platform/ports.ts';

export type TrayStatus = 'starting' | 'ready' | 'degraded';

export interface RuntimeTrayOptions {
  readonly tray: TrayPort;
  readonly iconFolder: string;
  readonly openWebApp: () => void;
  readonly requestQuit: () => void;
}

const STATUS_LABELS: Readonly<Record<TrayStatus, string>> = {
  starting: 'Ostrel Runtime is starting',
  ready: 'Ostrel Runtime is ready',
  degraded: 'Ostrel Runtime needs attention',
};

/** The runtime lives in the tray: it stays there while its window is closed. */
export class RuntimeTrayController {
  readonly #options: RuntimeTrayOptions;
  #item: TrayItem | null = null;
  #status: TrayStatus = 'starting';

  constructor(options: RuntimeTrayOptions) {
    this.#options = options;
  }

  get active(): boolean {
    return this.#item?.alive === true;
  }

  start(): void {
    const { tray, iconFolder } = this.#options;
    this.#item = tray.create({
      file: path.join(iconFolder, 'ostrel-trayTemplate.png'),
      doubleResolutionFile: path.join(iconFolder, 'ostrel-trayTemplate@2x.png'),
      tinted: true,
    });
    this.#present();
  }

  setStatus(status: TrayStatus): void {
    if (status === this.#status) return;
    this.#status = status;
    this.#present();
  }

  dispose(): void {
    this.#item?.destroy();
    this.#item = null;
  }

  #present(): void {
    const label = STATUS_LABELS[this.#status];
    this.#item?.setTooltip(label);
    this.#item?.setMenu(this.#menu(label));
  }

  #menu(label: string): readonly TrayEntry[] {
    const { openWebApp, requestQuit } = this.#options;
    return [
      { kind: 'item', label, enabled: false },
      { kind: 'separator' },
      { kind: 'item', label: 'Open Ostrel', enabled: true, click: openWebApp },
      { kind: 'separator' },
      { kind: 'item', label: 'Quit Ostrel Runtime', enabled: true, click: requestQuit },
    ];
  }
}
