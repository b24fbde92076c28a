/** The member's projects and colleagues, as agents work with them. */
export { projectApprovalFacts } from './projects/approval-facts.ts';
export { createDesktopProjectsPort } from './projects/port.ts';
