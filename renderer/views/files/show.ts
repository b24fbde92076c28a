import { useCallback } from 'react';
import { usePreferences } from '../../app/preferences.ts';
import { useNavigation } from '../../app/route.tsx';
import { focusView } from '../../parts/focus.ts';

/** Leads to a project's folder, where a missing one can also be found. */
export function useShowFiles(): (projectId: string) => void {
  const { prefer } = usePreferences();
  const { go } = useNavigation();
  return useCallback(
    (projectId) => {
      prefer({ key: 'currentProject', value: projectId });
      go({ view: 'files' });
      focusView();
    },
    [prefer, go],
  );
}
