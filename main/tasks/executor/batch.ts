/** Two at a time, in the order of the list. The operation handles its own failures. */
export async function runTaskAgentBatch<Value>(
  values: readonly Value[],
  operation: (value: Value) => Promise<void>,
): Promise<void> {
  const queue = values.values();
  const worker = async () => {
    for (const value of queue) await operation(value);
  };
  await Promise.all([worker(), worker()]);
}
