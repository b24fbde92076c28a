// The client that the MCP conformance suite starts, with its server's address as the last argument.
import process from 'node:process';
import { practiceRoutes } from '../network/routes.ts';
import { Computer, mcpBinding } from './computer.ts';

const { port, pathname } = new URL(process.argv.at(-1)!);
using computer = new Computer(practiceRoutes(Number(port)));
const binding = mcpBinding({ url: `http://peer.ostrel.test${pathname}` }, ['add_numbers']);
console.log(JSON.stringify(await computer.execute(binding, 'add_numbers', { a: 2, b: 3 })));
