import { hash } from 'node:crypto';

/** A UUID-shaped digest that the cloud derives alike. It names things and protects nothing. */
export function stableId(text: string): string {
  return hash('md5', text).replace(/^(.{8})(.{4}).(.{3}).(.{3})/, '$1-$2-5$3-8$4-');
}

/** The same run of the same automation has the same id on every device. */
export function automationInstanceId(automationId: string, nominalAt: string): string {
  return stableId(`automation:${automationId}:${Math.floor(Date.parse(nominalAt) / 1000)}`);
}
