import { scopesEqual, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import type { DeviceAccess, DeviceData } from './device-records.ts';

/** Holds work to the member and the organization that it began for. To be asked after every wait. */
export class MemberGuard {
  readonly #isCurrent: () => boolean;
  readonly #refusal: () => Error;

  /** Only for a rule of its own, which says why neither `guardAccess` nor `guardScope` will do. */
  constructor(isCurrent: () => boolean, refusal: () => Error) {
    this.#isCurrent = isCurrent;
    this.#refusal = refusal;
  }

  get isCurrent(): boolean {
    return this.#isCurrent();
  }

  /** Throws the refusal once somebody else works here. */
  readonly check = (): void => {
    if (!this.#isCurrent()) throw this.#refusal();
  };

  /** Waits for a step, then checks, also when the step failed. */
  readonly after = <Value>(step: Promise<Value>): Promise<Value> => step.finally(this.check);
}

/** Each opening of the local data has a device state of its own, so a member who leaves and comes back is another one. */
export function isSameAccess(began: DeviceAccess, now: DeviceAccess | null): boolean {
  return now?.deviceState === began.deviceState && scopesEqual(now.scope, began.scope);
}

export function guardAccess(localData: DeviceData, began: DeviceAccess, refusal: () => Error): MemberGuard {
  return new MemberGuard(() => isSameAccess(began, localData.access), refusal);
}

/** For work that has no open local data, or outlasts a repair of it, which opens it anew. */
export function guardScope(
  began: LocalDataScope,
  now: () => LocalDataScope | null,
  refusal: () => Error,
): MemberGuard {
  return new MemberGuard(() => scopesEqual(began, now()), refusal);
}
