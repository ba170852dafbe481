-- Nobody may speak as the platform any more, so those whose names do are called like newcomers.
UPDATE "users" SET "display_name" = '榕帆用户_' || right("public_id", 4)
WHERE "role" = 'user' AND regexp_replace(
	normalize("display_name", NFKC), '[^0-9A-Za-z\u4e00-\u9fff]|[丶丨丿灬]', '', 'g'
) ~ '榕帆(?!用户\d{4}$)|官方|客服|平[台臺]|系[统統]|管理[员員]|[运運][营營][团團][队隊]|[财財][务務](?!自由)';
