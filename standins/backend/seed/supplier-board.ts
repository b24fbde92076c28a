/*
 * Describes the supplier board as plain data: its fields, and five stages in the order in which a
 * supplier passes them. The first four stages have a task, and the last has none, as it marks the
 * end.
 */
import type { SeededBoard } from './board.ts';

/**
 * The sample suppliers refer to a stage by its position from 0, so a stage inserted in front would
 * shift them all.
 */
const STAGES: SeededBoard['stages'] = [
  {
    name: 'New',
    icon: 'circle-dashed',
    color: 'neutral',
    task: {
      title: 'Ask for samples',
      instructions: 'Two samples of 300 g, with harvest date and moisture.',
      execution: 'human',
    },
  },
  {
    name: 'Documents',
    icon: 'file-text',
    color: 'blue',
    task: {
      title: 'Check the certificates',
      instructions: 'Organic, export licence and food safety. Note what runs out within six months.',
      execution: 'agent_review',
    },
  },
  {
    name: 'Tasting',
    icon: 'star',
    color: 'purple',
    task: { title: 'Cup the samples', instructions: 'Three tasters, blind, two rounds.', execution: 'human' },
  },
  {
    name: 'Contract',
    icon: 'receipt',
    color: 'amber',
    task: {
      title: 'Agree on price and payment',
      instructions: 'Stay within the framework of this season.',
      execution: 'human',
    },
  },
  { name: 'Approved', icon: 'badge-check', color: 'green' },
];

/**
 * `fedBy` repeats the title of a library task template and must change along with it. The order of
 * `fields` is that of each supplier's `values`: ["Colombia", 40] means Origin, then Bags.
 */
export const SUPPLIER_BOARD: SeededBoard = {
  title: 'Supplier onboarding',
  description: 'From the first sample to the signed contract.',
  entity: { name: 'Supplier', icon: 'building-2' },
  fedBy: 'Read a new offer',
  fields: [
    { name: 'Origin', type: 'text' },
    { name: 'Bags', type: 'number' },
  ],
  stages: STAGES,
};
