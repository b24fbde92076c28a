import { BLOCKED_CLASSES, parseApiOrigin } from '../links/destinations.ts';
import { wordSet } from '../values/text.ts';
import {
  apiToolDefinitionSchema,
  definitionShape,
  type ApiConnectorDefinition,
  type ApiToolDefinition,
} from './definition-shape.ts';
import { checkTool, isSecretName, type Report } from './tool-checks.ts';

const RESERVED_HEADER_NAMES = wordSet(
  `accept authorization connection content-length content-type cookie forwarded host proxy-authorization te trailer
  transfer-encoding upgrade x-forwarded-for x-forwarded-host x-forwarded-proto x-http-method x-http-method-override
  x-method-override x-real-ip`,
);

const apiConnectorDefinitionSchema = definitionShape.superRefine(
  (definition, context) =>
    checkDefinition(definition, (message, ...path) => context.addIssue({ code: 'custom', message, path })),
  { when: ({ issues }) => issues.length === 0 },
);

/** An issue of the kind "custom" has a code as its message, such as "duplicate_tool_name". */
export function parseApiConnectorDefinition(value: unknown) {
  return apiConnectorDefinitionSchema.safeParse(value);
}

/** Whether a generated tool would pass in a definition that declares this one origin. */
export function isSoundTool(tool: ApiToolDefinition, origin: string): boolean {
  const issues: string[] = [];
  checkTool(tool, new Set([origin]), (code) => issues.push(code));
  return issues.length === 0 && apiToolDefinitionSchema.safeParse(tool).success;
}

function checkDefinition(definition: ApiConnectorDefinition, report: Report): void {
  const { authentication, headers = {}, origins, tools } = definition;
  origins.forEach((origin, index) => {
    for (const code of originIssues(origin, authentication.kind)) report(code, 'origins', index);
    if (origins.indexOf(origin) < index) report('duplicate_origin', 'origins', index);
  });

  const keyHeader = authentication.kind === 'api_key' ? authentication.headerName : null;
  for (const name of Object.keys(headers)) {
    const lower = name.toLowerCase();
    if (RESERVED_HEADER_NAMES.has(lower) || isSecretName(name) || lower === keyHeader) {
      report('header_not_allowed', 'headers', name);
    }
  }

  const declared = new Set(origins);
  const names = new Set<string>();
  tools.forEach((tool, index) => {
    if (names.has(tool.name)) report('duplicate_tool_name', 'tools', index, 'name');
    names.add(tool.name);
    checkTool(tool, declared, (code, ...path) => report(code, 'tools', index, ...path));
  });
}

function originIssues(text: string, login: string): string[] {
  const origin = parseApiOrigin(text);
  if (origin === null) return ['origin_not_canonical'];
  if (BLOCKED_CLASSES.has(origin.hostClass)) return ['origin_not_allowed'];
  if (origin.protocol === 'https:') return [];
  return [
    ...(origin.hostClass === 'public' ? ['insecure_origin'] : []),
    ...(login === 'basic' ? ['basic_requires_https'] : []),
  ];
}
