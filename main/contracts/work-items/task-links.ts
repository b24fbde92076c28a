import { IdMap } from '../values/id-map.ts';
import type { InputConnection, TaskRecord } from './records.ts';

export type Connected = Pick<TaskRecord, 'id' | 'inputConnections'>;

/**
 * The links between the tasks of a workflow, with every id turned into a number once. Walking them then reads no
 * text and fills no tables, so that a task costs the same in a workflow of ten thousand as in one of ten.
 */
export class TaskLinks<Task extends Connected> {
  readonly #numbers = new IdMap<number>();
  readonly #ids: string[] = [];
  /** By number; an id that is only referred to has none, and of two tasks with one id the later one counts. */
  readonly #tasks: (Task | undefined)[] = [];
  /** By link, in the order of the task list: where it comes from and where it leads. */
  readonly #upstreams: Int32Array;
  readonly #dependents: Int32Array;
  /** By number: the first link that leads to the task. */
  readonly #inputs: Int32Array;
  /** By number the first link that leaves a task, and by link the next one that leaves the same task. */
  readonly #outputs: Int32Array;
  readonly #nextOutputs: Int32Array;

  readonly hasRepeatedTasks: boolean;

  /** Only the links that `follows` accepts lead downstream. */
  constructor(tasks: readonly Task[], follows: (connection: InputConnection) => boolean = () => true) {
    const numbers = tasks.map((task) => this.#intern(task.id));
    this.hasRepeatedTasks = this.size < tasks.length;
    let link = 0;
    for (const task of tasks) link += task.inputConnections.length;
    this.#upstreams = new Int32Array(link);
    this.#dependents = new Int32Array(link);
    this.#nextOutputs = new Int32Array(link);
    this.#inputs = new Int32Array(tasks.length).fill(-1);
    this.#outputs = new Int32Array(tasks.length + link).fill(-1);
    // From the last link to the first, so that those that leave a task are chained in the order of the list.
    for (let index = tasks.length - 1; index >= 0; index -= 1) {
      const task = tasks[index]!;
      const dependent = numbers[index]!;
      for (let position = task.inputConnections.length - 1; position >= 0; position -= 1) {
        link -= 1;
        const connection = task.inputConnections[position]!;
        const upstream = this.#intern(connection.fromTaskId);
        this.#upstreams[link] = upstream;
        this.#dependents[link] = dependent;
        if (!follows(connection)) continue;
        this.#nextOutputs[link] = this.#outputs[upstream]!;
        this.#outputs[upstream] = link;
      }
      if (this.#tasks[dependent] !== undefined) continue;
      this.#tasks[dependent] = task;
      this.#inputs[dependent] = link;
    }
  }

  /** How many numbers there are. The tasks have the first ones, in the order of their list. */
  get size(): number {
    return this.#ids.length;
  }

  numberOf(id: string): number | undefined {
    return this.#numbers.get(id);
  }

  idOf(number: number): string {
    return this.#ids[number]!;
  }

  taskAt(number: number): Task | undefined {
    return this.#tasks[number];
  }

  /** The task from which a link comes; links count in the order of the task list. */
  upstreamTask(link: number): Task | undefined {
    return this.#tasks[this.#upstreams[link]!];
  }

  /** The number of the task from which the input connection at this position comes. */
  upstreamOf(number: number, position: number): number {
    return this.#upstreams[this.#inputs[number]! + position]!;
  }

  /**
   * Everything downstream of the given tasks, nearest first and then in list order, after these themselves.
   * A task that `enters` refuses is not gone through either.
   */
  downstream(starts: readonly number[], enters: (task: Task) => boolean = () => true): number[] {
    const seen = new Uint8Array(this.size);
    const reached = [...starts];
    for (const start of starts) seen[start] = 1;
    for (const upstream of reached) {
      for (let link = this.#outputs[upstream]!; link !== -1; link = this.#nextOutputs[link]!) {
        const dependent = this.#dependents[link]!;
        if (seen[dependent] === 1 || !enters(this.#tasks[dependent]!)) continue;
        seen[dependent] = 1;
        reached.push(dependent);
      }
    }
    return reached;
  }

  #intern(id: string): number {
    const known = this.#numbers.get(id);
    if (known !== undefined) return known;
    const number = this.#ids.push(id) - 1;
    this.#numbers.set(id, number);
    return number;
  }
}
