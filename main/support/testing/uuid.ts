/** A valid UUID that ends in the number, so that fixtures stay readable. */
export const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
