/*
 * Drives a running backend over HTTP for tests, as one user. Requests go through `call`, which
 * adds the publishable key and the bearer token and returns whatever status comes back. `rpc` and
 * `rows` build on it and throw on a status of 300 or more. `signedIn` stores the token that later
 * requests send.
 */
import { randomUUID } from 'node:crypto';
import type { Backend } from '../main.ts';

interface Answer {
  readonly status: number;
  readonly body: any;
}

/** Calls the backend as the desktop does. */
export class Desktop {
  readonly #backend: Backend;
  token: string | undefined;

  constructor(backend: Backend, token?: string) {
    this.#backend = backend;
    this.token = token;
  }

  static async signedIn(backend: Backend, name: string): Promise<Desktop> {
    const desktop = new Desktop(backend);
    // No token is set yet, so this request carries the publishable key as its bearer.
    const { body } = await desktop.call('POST', '/auth/v1/token?grant_type=password', {
      email: `${name}@northfold.example`,
      password: backend.password,
    });
    desktop.token = body.access_token;
    return desktop;
  }

  /**
   * Headers passed in are spread last and so replace the defaults of the same name.
   */
  async call(
    method: string,
    path: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<Answer> {
    const response = await fetch(this.#backend.origin + path, {
      method,
      headers: {
        apikey: this.#backend.publishableKey,
        authorization: `Bearer ${this.token ?? this.#backend.publishableKey}`,
        'content-type': 'application/json',
        ...headers,
      },
      ...(body !== undefined && { body: body instanceof URLSearchParams ? body : JSON.stringify(body) }),
    });
    const text = await response.text();
    // An empty response would make `JSON.parse` throw, so it becomes null.
    return { status: response.status, body: text === '' ? null : JSON.parse(text) };
  }

  async rpc(name: string, input: object = {}): Promise<any> {
    const { status, body } = await this.call('POST', `/rest/v1/rpc/${name}`, input);
    if (status >= 300) throw new Error(`${name}: ${status} ${JSON.stringify(body)}`);
    return body;
  }

  async rows(table: string, query: Readonly<Record<string, string>>): Promise<any[]> {
    const { status, body } = await this.call(
      'GET',
      `/rest/v1/${table}?${new URLSearchParams(query).toString()}`,
    );
    if (status >= 300) throw new Error(`${table}: ${status} ${JSON.stringify(body)}`);
    return body;
  }

  async organizationId(): Promise<string> {
    // Takes the first organization by name; an empty answer makes this throw.
    return (await this.rows('organizations', { select: 'id,name', order: 'name.asc' }))[0].id;
  }

  /** Changes some columns of a task that has not begun. */
  async updateTask(id: string, changes: object): Promise<any> {
    const columns =
      'agent_configuration,description,due_on,execution_type,instructions,output_hash,priority,result_data,result_text,reviewer_id,scheduled_for,title';
    // The revision is split off because it is sent as `expected_revision`, not as a task column.
    const [{ revision, ...saved }] = await this.rows('tasks', {
      select: `revision,${columns}`,
      id: `eq.${id}`,
    });
    // All the columns are sent, with the changes laid over the saved values. Changing only the
    // title sends a new `task_title` and the rest as read, a null description becoming an empty
    // string.
    const fields = Object.entries({ ...saved, description: saved.description ?? '', ...changes });
    return this.rpc('update_task_command', {
      ...Object.fromEntries(fields.map(([column, value]) => [`task_${column}`, value])),
      target_task_id: id,
      expected_revision: revision,
      command_key: randomUUID(),
    });
  }

  /**
   * The null id and revision go with a task that does not exist yet. Fields in `more` override the
   * defaults, and each call has its own key, so two equal calls are two commands.
   */
  async newTask(title: string, more: object = {}): Promise<any> {
    return this.rpc('save_task_definition_v2', {
      target_organization_id: await this.organizationId(),
      target_task_id: null,
      expected_revision: null,
      patch: { title, description: '', instructions: '', execution: 'user', priority: 'medium', ...more },
      command_key: randomUUID(),
    });
  }
}
