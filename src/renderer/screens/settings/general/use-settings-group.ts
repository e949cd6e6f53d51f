import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { DEFAULT_SETTINGS } from '../../../../shared/settings/default-settings.ts'
import type { IpcSettings } from '../../../../shared/settings/settings.ts'
import { hasBridge, mutatePath, procedureQuery, queryPath } from '../../../foundation/link/index.ts'

/** A group that the settings mirror does not keep. A change shows only once it is saved. */
export function useSettingsGroup<Group extends 'notifications' | 'updates'>(group: Group) {
  const cache = useQueryClient()
  const queryKey = [`settings.${group}`]
  const { data } = useQuery({
    queryKey,
    queryFn: async () => (await queryPath('settings.get'))[group],
    enabled: hasBridge(),
  })
  const write = useMutation({
    mutationFn: (change: Partial<IpcSettings[Group]>) => mutatePath('settings.update', { [group]: change }),
    onSuccess(saved) {
      cache.setQueryData(queryKey, saved[group])
      if (group !== 'updates') return
      // The version line names the ring too.
      const channel = saved.updates.ring
      cache.setQueryData(procedureQuery('system.info').queryKey, info => info && { ...info, channel })
    },
  })
  return {
    value: data ?? DEFAULT_SETTINGS[group],
    failed: write.isError,
    save: write.mutate,
  }
}
