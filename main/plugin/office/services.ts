/*
 * Builds the Office services for one folder's plugin instance, while preparations and Excel
 * servers live at module level and are shared between instances in the process. A Python workspace
 * is made in each case. The Excel and computer runtimes also need both a tool policy and
 * capability management, and the computer one needs its own option as well. The capability loader
 * reaches the two runtimes through the provider at the end, which waits until the chosen runtime
 * is ready or fails when that runtime was not built.
 */
import process from 'node:process';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { COMPUTER_CAPABILITY_ID } from '../../contracts/agents/toolsets.ts';
import type { PluginInput } from '../../contracts/engine/plugin.ts';
import { commandReach } from '../../governance/policy.ts';
import type { GatewayPluginOptions, ToolPolicy } from '../../governance/records.ts';
import { ComputerRuntime, ExcelRuntime, SharedExcelServers } from '../../office/toolsets.ts';
import { Preparations, WorkspacePython, type Confine } from '../../office/workspace-python.ts';
import { commandSandbox } from '../../support/command-sandbox.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import type { RequestCapability } from '../bridge/client.ts';
import type { CapabilityProviders } from '../capabilities/loader.ts';

const PYTHON_BASE_WAIT_MS = 900_000;

/** The engine makes one plugin instance for each folder, and all of them share these. */
const preparations = new Preparations();
const servers = new SharedExcelServers();

export interface OfficeServices {
  readonly python: WorkspacePython;
  /** Both exist only where tool calls are judged and the main process can be asked. */
  readonly excel: ExcelRuntime | undefined;
  readonly computer: ComputerRuntime | undefined;
}

export function createOfficeServices(
  { client, directory, environment }: PluginInput,
  options: GatewayPluginOptions,
  request: RequestCapability,
): OfficeServices {
  const python = new WorkspacePython({
    directory,
    variables: environment ?? process.env,
    preparations,
    confine: options.toolPolicy && confineTo(options.toolPolicy, directory),
    // The deadline starts anew with each request, and 900,000 ms gives the main process 15
    // minutes.
    prepareAppBase: async () => request({ action: 'python.prepare' }, deadlineSignal(PYTHON_BASE_WAIT_MS)),
  });
  const bridge = options.toolPolicy && options.capabilityManagement;
  if (!bridge) return { python, excel: undefined, computer: undefined };
  const folder = { client, directory, externalPrefixes: bridge.externalPrefixes };
  // Passed as a function, so the interpreter is looked up when the Excel runtime asks for it and
  // not while the services are being built.
  const interpreter = () => python.officeInterpreter();
  return {
    python,
    excel: new ExcelRuntime({ ...folder, servers, interpreter, generation: bridge.token }),
    computer: options.computerUse ? new ComputerRuntime(folder, request) : undefined,
  };
}

/** The same places that a chat's commands have before a card opens any. */
function confineTo(policy: ToolPolicy, directory: string): Confine | undefined {
  const reach = commandReach({ policy, directory }, [], '');
  if (!reach || !policy.commandPlaces) return undefined;
  const sandbox = commandSandbox(policy.commandPlaces);
  return async (run) => {
    // A launcher is fetched for each run, and the sandbox is told of the end whether the run
    // succeeds or fails. The caller gets the result after that has finished.
    const launcher = await sandbox.launcher(reach);
    return run(launcher).finally(() => sandbox.ended());
  };
}

export function toolsetProviders({
  excel,
  computer,
}: OfficeServices): Pick<CapabilityProviders, 'startToolsetServer'> {
  return {
    async startToolsetServer(id, signal) {
      // Any id other than the computer's selects Excel, so a new toolset needs its own branch
      // here.
      const runtime = id === COMPUTER_CAPABILITY_ID ? computer : excel;
      if (!runtime) throw new CapabilityFailure('connector_unavailable');
      await runtime.ensure(signal);
    },
  };
}
