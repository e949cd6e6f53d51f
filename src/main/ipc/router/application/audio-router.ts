/*
 * Manages the key for transcription and turns a base64 recording into bytes for
 * ctx.services.audio. A recording meets the schema first, then the exact size check, then the
 * decoder, then the service. Rejections from testConnection and transcribe go through
 * asAudioProcedureError, which picks the code the caller sees.
 */
import { TRPCError } from '@trpc/server'
import * as z from 'zod'
import { MAX_AUDIO_BYTES } from '../../../../shared/transcription.ts'
import { asAudioProcedureError } from '../../audio-failure.ts'
import { localProcedure, publicProcedure, router } from '../../procedures.ts'

/** A little above the limit, so that a recording that is just too long gets the service's own sentence. */
const MAX_BASE64_LENGTH = Math.ceil(MAX_AUDIO_BYTES / 3) * 4 + 4

export const audioRouter = router({
  status: publicProcedure.query(({ ctx }) => ctx.services.audio.status()),
  setApiKey: publicProcedure
    .input(z.object({ apiKey: z.string().trim().min(20).max(300) }))
    .mutation(({ ctx, input }) => ctx.services.audio.setApiKey(input.apiKey)),
  clearApiKey: publicProcedure.mutation(({ ctx }) => ctx.services.audio.clearApiKey()),
  testConnection: publicProcedure.mutation(({ ctx, signal }) =>
    ctx.services.audio.testConnection(signal).catch(asAudioProcedureError),
  ),

  transcribe: localProcedure
    .input(
      z.object({
        audioBase64: z
          .string()
          .min(4)
          .max(MAX_BASE64_LENGTH)
          .regex(/^[A-Za-z0-9+/]*={0,2}$/),
        mimeType: z.string().min(5).max(100),
        durationMs: z.int().min(0).max(300_000),
      }),
    )
    .mutation(({ ctx, input: { audioBase64, mimeType, durationMs }, signal }) => {
      // Works the size out from the length before decoding, so an oversized recording never takes
      // up a second buffer. For example, 8 characters count as 6 bytes; padding is counted as if
      // it were data.
      if (Math.floor((audioBase64.length * 3) / 4) > MAX_AUDIO_BYTES) {
        throw new TRPCError({ code: 'PAYLOAD_TOO_LARGE', message: 'That recording is too long.' })
      }
      // Buffer.from does not throw on malformed base64, so it is the pattern in the schema that
      // has to refuse stray characters.
      const audio = Buffer.from(audioBase64, 'base64')
      return ctx.services.audio
        .transcribe({ audio, mimeType, durationMs, signal })
        .catch(asAudioProcedureError)
    }),
})
