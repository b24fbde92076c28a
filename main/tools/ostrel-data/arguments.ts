/*
 * Turns the words after `ostrel-data` into a broker request. The operation decides which words may
 * follow it, their values become a plain object of fields, and `BrokerRequestSchema` checks the
 * whole before it is returned. Words that fit no listed shape are refused with `invalid_request`,
 * which makes the caller print the usage.
 */
import { AgentDataBrokerError } from '../../contracts/agents/data-broker.ts';
import { BrokerRequestSchema, type BrokerRequest } from '../../contracts/agents/data-queries.ts';

export const OSTREL_DATA_USAGE = `Usage:
  ostrel-data grep [--ignore-case] [--fixed-strings] [--type TYPE] <pattern>
  ostrel-data read <ostrel-uri>
  ostrel-data list [--type TYPE]
  ostrel-data status`;

const GREP_OPTIONS = ['--ignore-case', '--fixed-strings', '--type'];

export function parseOstrelDataArguments([operation, ...words]: readonly string[]): BrokerRequest {
  return BrokerRequestSchema.parse({ schemaVersion: 1, operation, ...fieldsOf(operation, words) });
}

function fieldsOf(operation: string | undefined, words: readonly string[]): object {
  if (operation === 'grep') return parseGrep(words);
  if (operation === 'read' && words.length === 1) return { logicalUri: words[0] };
  if (operation === 'list' && words.length === 0) return { objectType: null };
  if (operation === 'list' && words.length === 2 && words[0] === '--type') return { objectType: words[1] };
  if (operation === 'status' && words.length === 0) return {};
  throw new AgentDataBrokerError('invalid_request');
}

function parseGrep(words: readonly string[]): object {
  const rest = [...words];
  const patterns: string[] = [];
  const given = new Set<string>();
  let objectType: string | null = null;
  // Works on a copy and takes words off its front, so that `--type` can take the word after it as
  // its value.
  for (let word = rest.shift(); word !== undefined; word = rest.shift()) {
    // Takes everything that is left as patterns, so that `grep -- --type` can search for the text
    // `--type`.
    if (word === '--') patterns.push(...rest.splice(0));
    else if (!word.startsWith('--')) patterns.push(word);
    else if (!GREP_OPTIONS.includes(word) || given.has(word))
      throw new AgentDataBrokerError('invalid_request');
    else {
      given.add(word);
      if (word !== '--type') continue;
      objectType = rest.shift() ?? null;
      if (objectType === null || objectType.startsWith('--'))
        throw new AgentDataBrokerError('invalid_request');
    }
  }
  // More than one pattern is refused here, while a missing one goes on as `undefined` for the
  // schema to judge.
  if (patterns.length > 1) throw new AgentDataBrokerError('invalid_request');
  return {
    pattern: patterns[0],
    ignoreCase: given.has('--ignore-case'),
    fixedStrings: given.has('--fixed-strings'),
    objectType,
  };
}
