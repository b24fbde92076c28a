import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport, EdgeCalls } from '../../cloud/transport.ts';

/** What repositories are built on. A transport may do without edge calls; using one then says so. */
export type RepositoryTransport = CloudTransport & Partial<EdgeCalls>;

export function edgeCall<Name extends keyof EdgeCalls>(
  transport: Partial<EdgeCalls>,
  name: Name,
): NonNullable<Partial<EdgeCalls>[Name]> {
  const call = transport[name];
  if (call) return call.bind(transport) as NonNullable<Partial<EdgeCalls>[Name]>;
  throw new CloudSupabaseError('unavailable', 'This version cannot reach that service yet.');
}

/** Makes operations of a repository out of functions over its transport. */
export function operationsOver(transport: () => RepositoryTransport) {
  return <Input extends readonly unknown[], Result>(
    operation: (transport: RepositoryTransport, ...input: Input) => Result,
  ) =>
    (...input: Input): Result =>
      operation(transport(), ...input);
}
