// What the TypeScript tools use of system-packages.mjs.
export const SYSTEM_PYTHON: string;
export const PYTHON_MODULES_FOLDER: string;
export function hasPythonModule(name: string): boolean;
