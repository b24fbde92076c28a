import { LOCAL_OBSTACLES } from '../product-api/auth/state.ts';

export type LocalObstacle = (typeof LOCAL_OBSTACLES)[number];

/** What a failure says in place of its usual sentence when the member's own computer stands in the way. */
export const OBSTACLE_MESSAGES: Readonly<Record<LocalObstacle, string>> = {
  storage_full: 'There is no space left on the disk.',
  update_required: 'Update Ostrel to continue.',
};

export function obstacleIn(message: string): LocalObstacle | undefined {
  return LOCAL_OBSTACLES.find((obstacle) => OBSTACLE_MESSAGES[obstacle] === message);
}
