/*
 * Reads, changes and watches the general settings and the appearance, and derives two views from
 * them and the system info: the diagnostics report and the list of privacy channels. General
 * settings live in ctx.settings, the appearance in its own service, so each has its own update and
 * its own watch. A write is awaited before its event is recorded.
 */
import { radianceToCssVar } from '../../../../shared/settings/theme-radiance.ts'
import { buildDiagnostics } from '../../../recovery/index.ts'
import { AppearanceSchema, SettingsPatchSchema } from '../../../settings/index.ts'
import { localProcedure, publicProcedure, router } from '../../procedures.ts'
import { subscribe } from '../../subscribe.ts'

/**
 * AppearanceSchema does not refuse odd input: a missing value or a radiance of "high" still
 * reaches the handler. cssRadiance stores nothing; it only converts the value given, so a choice
 * can be shown before it is set.
 */
const appearanceRouter = router({
  get: localProcedure.query(({ ctx }) => ctx.services.appearance.read()),
  set: localProcedure.input(AppearanceSchema).mutation(async ({ ctx, input }) => {
    // The caller gets what the service committed, not an echo of the input, and a write that fails
    // records no event.
    const committed = await ctx.services.appearance.write(input)
    ctx.telemetry.event('appearance_applied')
    return committed
  }),
  cssRadiance: localProcedure
    .input(AppearanceSchema)
    .query(({ input }) => ({ themeRadiance: radianceToCssVar(input.radiance) })),
  watch: localProcedure.subscription(({ ctx: { services }, signal }) =>
    subscribe({
      signal,
      attach: emit => services.appearance.onChange(emit),
      // Read when somebody subscribes, so a new watcher has a value without waiting for the next
      // change.
      initial: async () => [await services.appearance.read()],
    }),
  ),
})

export const settingsRouter = router({
  // The interface reads its settings before anything else.
  get: publicProcedure.query(({ ctx }) => ctx.settings.get()),
  update: publicProcedure.input(SettingsPatchSchema).mutation(async ({ ctx, input }) => {
    // Takes a patch, so fields left out are not the caller's concern; the answer is what the store
    // committed.
    const committed = await ctx.settings.update(input)
    ctx.telemetry.event('settings_updated')
    return committed
  }),
  watch: publicProcedure.subscription(({ ctx: { settings }, signal }) =>
    subscribe({ signal, attach: emit => settings.onChange(emit), initial: async () => [settings.get()] }),
  ),

  appearance: appearanceRouter,

  diagnostics: localProcedure.query(async ({ ctx }) => {
    // Takes out the three fields that the report uses by name; the rest stays in info, from which
    // only the three versions below are picked. A new field in the system info therefore does not
    // slip into the report.
    const { channel, version, packaged, ...info } = await ctx.services.system.info()
    const versions = { shell: info.shellVersion, engine: info.engineVersion, runtime: info.runtimeVersion }
    return buildDiagnostics({ version, packaged, versions }, { channel })
  }),

  privacy: router({
    /** What leaves the machine, and whether it does. */
    channels: localProcedure.query(({ ctx }) => {
      // Worked out from the settings on each call. The model channel has no setting here and is
      // always listed as enabled, while sharing follows the mode: "shared" gives true, any other
      // mode false.
      const { privacy } = ctx.settings.get()
      return [
        { channel: 'model', enabled: true },
        { channel: 'crashReports', enabled: privacy.crashReports },
        { channel: 'usageMetrics', enabled: privacy.usageMetrics },
        { channel: 'conversationSharing', enabled: privacy.mode === 'shared' },
      ]
    }),
  }),
})
