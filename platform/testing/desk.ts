import { execFile } from 'node:child_process';
import process from 'node:process';
import { promisify } from 'node:util';

/** The real keyboard and mouse of a display. The browser acts on shortcuts and menus only when they come this way. */
export class Desk {
  readonly #display: string;

  constructor(display: string) {
    this.#display = display;
  }

  /** The titles of the windows on the screen; minimised ones are left out. */
  async titles(): Promise<readonly string[]> {
    const search = ['search', '--onlyvisible', '--class', '^Ostrel$', 'getwindowname', '%@'];
    return (await this.#run('xdotool', search).catch(() => '')).split('\n').filter(Boolean).toSorted();
  }

  /** The title of the window that gets the keys; empty while there is none. */
  async activeTitle(): Promise<string> {
    return (await this.#run('xdotool', ['getactivewindow', 'getwindowname']).catch(() => '')).trim();
  }

  /** The pixels of the active window's icon, as ARGB. */
  async icon(): Promise<readonly number[]> {
    const window = (await this.#run('xdotool', ['getactivewindow'])).trim();
    const pixels = await this.#run('xprop', ['-id', window, '-notype', '32c', '_NET_WM_ICON']);
    return pixels.match(/\d+/g)?.map(Number) ?? [];
  }

  /** What the screen shows at this point, such as "#ffffff". */
  async colourAt([x, y]: readonly [number, number]): Promise<string> {
    const grab = ['-f', 'x11grab', '-draw_mouse', '0', '-grab_x', String(x), '-grab_y', String(y)];
    const pixel = ['-video_size', '1x1', '-i', this.#display, '-frames:v', '1'];
    const bytes = ['-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'];
    const { stdout } = await promisify(execFile)('ffmpeg', ['-v', 'error', ...grab, ...pixel, ...bytes], {
      encoding: 'buffer',
    });
    return `#${stdout.toString('hex')}`;
  }

  /** A keyboard with dead keys. For a key that the layout lacks, X would change the layout at each press. */
  async useInternationalLayout(): Promise<void> {
    await this.#run('setxkbmap', ['us', '-variant', 'intl']);
  }

  /** Keys as X names them, such as "ctrl+q", one after the other. */
  async press(...keys: readonly string[]): Promise<void> {
    await this.#run('xdotool', ['key', '--delay', '60', ...keys]);
  }

  async type(text: string): Promise<void> {
    await this.#run('xdotool', ['type', '--delay', '20', '--', text]);
  }

  async click([x, y]: readonly [number, number], button: 'left' | 'right' = 'left'): Promise<void> {
    const place = [x, y].map((value) => String(Math.round(value)));
    await this.#run('xdotool', ['mousemove', ...place, 'click', button === 'left' ? '1' : '3']);
  }

  async #run(program: string, args: readonly string[]): Promise<string> {
    const env = { ...process.env, DISPLAY: this.#display };
    return (await promisify(execFile)(program, args, { env })).stdout;
  }
}
