const end = (): void => {};

/** Stands in for the product application of a desktop without one: it serves no operation and announces nothing. */
export class FailClosedDesktopProductApplication {
  subscribeRuntime(): () => void {
    return end;
  }

  subscribeAchievementUnlocked(): () => void {
    return end;
  }

  subscribeUpdater(): () => void {
    return end;
  }
}
