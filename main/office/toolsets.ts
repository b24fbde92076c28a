// The plugin's side of the two toolsets that are MCP servers of their own.
export { annotateComputerResult, readableComputerArguments } from './computer/results.ts';
export { ComputerRuntime } from './computer/runtime.ts';
export { ExcelRuntime } from './excel/runtime.ts';
export { SharedExcelServers } from './excel/shared-servers.ts';
