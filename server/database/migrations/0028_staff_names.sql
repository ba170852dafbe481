-- More names speak as the platform: whoever has one is called like a newcomer, and told so.
UPDATE "users" SET "display_name" = '榕帆用户_' || right("public_id", 4)
WHERE "role" = 'user' AND lower(regexp_replace(
	normalize("display_name", NFKC), '[^0-9A-Za-z\u4e00-\u9fff]|[丶丨丿灬]', '', 'g'
)) ~ (
	'(安全|[审審]核|[风風][控险險]|仲裁|[结結]算|[申投][诉訴]|[举舉][报報]|提[现現]|支付|退款|[赔賠]付|理[赔賠]|[资資]金|[认認][证證]|交易|任[务務]|[运運][营營]|[账賬帳用客][号號户戶]|服[务務]|消息|通知|[帮幫]助).{0,2}(中心|[专專][员員]|人[员員])'
	|| '|([审審]核|[风風]控|仲裁|[结結]算)[员員部]|工作人[员員]|人工服[务務]|admin(?!ton)|official|system'
);--> statement-breakpoint
-- Those whom an earlier release has renamed are known by the same digits.
INSERT INTO "notices" ("id", "user_id", "channel", "type", "severity", "title", "body", "created_at")
SELECT (lpad(to_hex((extract(epoch FROM now()) * 1000)::bigint), 12, '0') || '7' || substr(hash, 1, 3) || '8' || substr(hash, 4, 15))::uuid,
	"id", 'user', 'system', 'warning', '昵称已更改',
	'你原来的昵称容易被误认为平台工作人员，已改为 ' || "display_name" || '。可在“我的—个人信息”中重新设置昵称。', now()
FROM (SELECT *, md5("id"::text) AS hash FROM "users") renamed
WHERE "status" <> 'deleted' AND "display_name" = '榕帆用户_' || right("public_id", 4);
